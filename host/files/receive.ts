import { closeSync, openSync, writev } from 'node:fs'
import type { Readable } from 'node:stream'
import { promisify } from 'node:util'
import { hashWhileWriting } from './md5.ts'

/*
 * What takes a thread of the pool waits for all that arrives meanwhile. So files are opened and closed at once, and
 * written in a few large steps.
 */
const writeParts = promisify(writev)
const writtenAtOnce = 2 << 20
const partsAtOnce = 1000

/**
 * Gives the memory back at once. Left to the garbage collector, every 40 MB that arrive make it go through the whole heap,
 * which takes half of the host's time.
 */
function free(parts: Buffer<ArrayBuffer>[]): void {
  for (const { buffer, byteLength } of parts) if (buffer.byteLength === byteLength) buffer.transfer(0)
}

/** Reads on while it writes, and frees what it has written. Returns the number of bytes. */
async function writeFrom(path: string, start: number, bytes: Readable): Promise<number> {
  const file = openSync(path, 'r+')
  let at = start
  let parts: Buffer<ArrayBuffer>[] = []
  let size = 0
  let writing = Promise.resolve()
  async function write(now: Buffer<ArrayBuffer>[], position: number, length: number) {
    const { bytesWritten } = await writeParts(file, now, position)
    if (bytesWritten < length) throw new Error('ENOSPC: no space left on device')
    free(now)
  }
  async function startWriting() {
    await writing
    writing = write(parts, at, size)
    // told where it is awaited
    writing.catch(() => {})
    at += size
    parts = []
    size = 0
  }
  try {
    for await (const part of bytes as AsyncIterable<Buffer<ArrayBuffer>>) {
      parts.push(part)
      size += part.length
      if (size >= writtenAtOnce || parts.length === partsAtOnce) await startWriting()
    }
    if (size) await startWriting()
    await writing
    return at - start
  } finally {
    // Also when the sender breaks off: the number of a closed file can soon be another's
    await Promise.allSettled([writing])
    closeSync(file)
  }
}

const create = (path: string) => closeSync(openSync(path, 'wx'))

/** Writes a new file of about that size from what arrives. An import recognises it by its hash, which is ready soon after. */
export async function receiveBytes(path: string, size: number, bytes: Readable): Promise<void> {
  create(path)
  await hashWhileWriting(path, size, writeFrom(path, 0, bytes))
}

/** A file that arrives in slices, several at a time. */
export function receiveSlices(size: number) {
  const created = Promise.withResolvers<string>()
  const written = Promise.withResolvers<void>()
  const lengths = new Map<number, number>()
  /** Up to where nothing is missing. */
  let wholeTo = 0
  // without a listener, a failure would count as nobody's
  for (const { promise } of [created, written]) (promise as Promise<unknown>).catch(() => {})
  return {
    fail(error: unknown): void {
      created.reject(error)
      written.reject(error)
    },
    async build(path: string): Promise<void> {
      create(path)
      created.resolve(path)
      await hashWhileWriting(path, size, written.promise, () => wholeTo)
    },
    /** True for the last slice. */
    async add(from: number, bytes: Readable): Promise<boolean> {
      lengths.set(from, await writeFrom(await created.promise, from, bytes))
      for (let length; (length = lengths.get(wholeTo));) wholeTo += length
      if (wholeTo < size) return false
      written.resolve()
      return true
    },
  }
}
