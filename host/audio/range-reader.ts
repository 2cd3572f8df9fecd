import type { FileHandle } from 'node:fs/promises'

/** Reads parts of a file, wherever it lies. */
export type RangeReader = {
  size: number
  /** Fewer bytes than asked only at the end of the file. */
  read: (start: number, length: number) => Promise<Buffer>
}

export async function fileReader(file: FileHandle): Promise<RangeReader> {
  return {
    size: (await file.stat()).size,
    async read(start, length) {
      const { bytesRead, buffer } = await file.read(Buffer.alloc(length), 0, length, start)
      return buffer.subarray(0, bytesRead)
    },
  }
}
