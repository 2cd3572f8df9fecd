import type { RangeReader } from './range-reader.ts'

/**
 * Adds up the top-level boxes of an MP4 file. `declared` is the length that the file should have, or null when they
 * don't tell. `dataStart` is where the sound begins.
 */
export async function measureMp4({ size, read }: RangeReader) {
  let dataStart: number | undefined
  let at = 0
  while (at + 8 <= size) {
    const header = await read(at, 16)
    const type = header.toString('latin1', 4, 8)
    const isLarge = header.readUInt32BE(0) === 1 && header.length === 16
    const length = isLarge ? Number(header.readBigUInt64BE(8)) : header.readUInt32BE(0)
    // A length of 0 means "to the end of the file", and a tag appended by another program is no box
    if (length < 8 || !/^[a-z\d ]{4}$/.test(type) || (at === 0 && type !== 'ftyp'))
      return { size, declared: null, dataStart }
    if (type === 'mdat') dataStart ??= at + (isLarge ? 16 : 8)
    at += length
  }
  return { size, declared: at || null, dataStart }
}
