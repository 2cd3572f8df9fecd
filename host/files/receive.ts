import { open } from 'node:fs/promises'
import type { Readable } from 'node:stream'
import { hashWhileWriting } from './md5.ts'

/** Each write takes a thread of the pool, for which everything else waits too: a few large ones leave it free. */
const writtenAtOnce = 2 << 20
const partsAtOnce = 1000

async function writeParts(path: string, bytes: Readable): Promise<void> {
  await using file = await open(path, 'r+')
  let parts: Buffer[] = []
  let size = 0
  async function write() {
    const { bytesWritten } = await file.writev(parts)
    if (bytesWritten < size) throw new Error('ENOSPC: no space left on device')
    parts = []
    size = 0
  }
  for await (const part of bytes as AsyncIterable<Buffer>) {
    parts.push(part)
    size += part.length
    if (size >= writtenAtOnce || parts.length === partsAtOnce) await write()
  }
  if (size) await write()
}

/** Writes a new file of about that size from what arrives. An import recognises it by its hash, which is ready soon after. */
export async function receiveBytes(path: string, size: number, bytes: Readable): Promise<void> {
  await (await open(path, 'wx')).close()
  await hashWhileWriting(path, size, writeParts(path, bytes))
}
