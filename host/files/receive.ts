import { closeSync, openSync, writev } from 'node:fs'
import type { Readable } from 'node:stream'
import { promisify } from 'node:util'
import { hashWhileWriting } from './md5.ts'
import { releaseBuffer } from './release-buffer.ts'

/*
 * Asynchronous file operations share a few threads with everything else that the host does. So files are opened and
 * closed synchronously, and written in a few large steps.
 */
const writeParts = promisify(writev)
const writtenAtOnce = 4 << 20
const partsAtOnce = 1000

/** Repeats the write until everything is on the disk: when that is nearly full, `writev` may write only a part. */
async function writeAll(file: number, parts: Buffer<ArrayBuffer>[], size: number, at: number): Promise<void> {
  const { bytesWritten } = await writeParts(file, parts, at)
  const left = size - bytesWritten
  if (left) return writeAll(file, [Buffer.concat(parts).subarray(bytesWritten)], left, at + bytesWritten)
  for (const part of parts) releaseBuffer(part)
}

/**
 * Writes into an existing file from this offset on, while it reads the next data. Returns the number of bytes. After a
 * failure, the file keeps what has arrived.
 */
export async function writeStream(
  path: string,
  start: number,
  bytes: AsyncIterable<Buffer>,
): Promise<number> {
  const file = openSync(path, 'r+')
  let at = start
  let parts: Buffer<ArrayBuffer>[] = []
  let size = 0
  let writing = Promise.resolve()
  async function write() {
    await writing
    writing = writeAll(file, parts, size, at)
    // Reported where it is awaited
    writing.catch(() => {})
    at += size
    parts = []
    size = 0
  }
  try {
    for await (const part of bytes as AsyncIterable<Buffer<ArrayBuffer>>) {
      parts.push(part)
      size += part.length
      if (size >= writtenAtOnce || parts.length === partsAtOnce) await write()
    }
  } finally {
    try {
      if (size) await write()
      await writing
    } finally {
      closeSync(file)
    }
  }
  return at - start
}

const create = (path: string) => closeSync(openSync(path, 'wx'))

/**
 * Writes the received data to a new file of about that size. An import recognises the file by its hash, which is ready
 * soon after.
 */
export async function receiveBytes(path: string, size: number, bytes: Readable): Promise<void> {
  create(path)
  await hashWhileWriting(path, size, writeStream(path, 0, bytes))
}

/** Receives a file in several parts at a time. */
export function receiveSlices(size: number) {
  const created = Promise.withResolvers<string>()
  const written = Promise.withResolvers<void>()
  const lengths = new Map<number, number>()
  /** Everything before this offset has arrived. */
  let wholeTo = 0
  // Without a handler, a failure would be an unhandled rejection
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
    /** Returns true for the last part. */
    async add(from: number, bytes: Readable): Promise<boolean> {
      lengths.set(from, await writeStream(await created.promise, from, bytes))
      for (let length; (length = lengths.get(wholeTo));) wholeTo += length
      if (wholeTo < size) return false
      written.resolve()
      return true
    },
  }
}
