import { closeSync, createReadStream, fstatSync, openSync, readSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { inflateRawSync } from 'node:zlib'
import { fromRandomAccessReaderPromise, RandomAccessReader, type Entry } from 'yauzl'
import { releaseBuffer } from './release-buffer.ts'

/**
 * Reads an archive synchronously: its directory and small files are read in thousands of parts, for which promises or
 * streams take ten times as long.
 */
class ArchiveFile extends RandomAccessReader {
  readonly path: string
  readonly file: number
  constructor(path: string) {
    super()
    this.path = path
    this.file = openSync(path, 'r')
  }
  override read(
    into: Buffer,
    at: number,
    length: number,
    from: number,
    answer: (error: null, size?: number) => void,
  ) {
    answer(null, readSync(this.file, into, at, length, from))
  }
  override _readStreamForRange(start: number, end: number) {
    return createReadStream(this.path, { start, end: end - 1 })
  }
  override close(answer: (error: null) => void) {
    closeSync(this.file)
    answer(null)
  }
}

const WRONG_SIZE = 'This archive is damaged: a file in it has another size than it declares'

function inflated(packed: Buffer, size: number) {
  try {
    return inflateRawSync(packed, { maxOutputLength: size || 1 })
  } catch {
    return null
  }
}

export async function openArchive(path: string) {
  const reader = new ArchiveFile(path)
  const { size } = fstatSync(reader.file)
  const options = { autoClose: false, decodeStrings: false }
  const zip = await fromRandomAccessReaderPromise(reader, size, options).catch((error) => {
    closeSync(reader.file)
    throw error
  })

  function readAtOnce(entry: Entry): Buffer<ArrayBuffer> {
    const header = Buffer.alloc(30)
    readSync(reader.file, header, 0, header.length, entry.relativeOffsetOfLocalHeader)
    if (header.readUInt32LE(0) !== 0x04034b50) throw new Error('This archive is damaged')
    const start = entry.relativeOffsetOfLocalHeader + 30 + header.readUInt16LE(26) + header.readUInt16LE(28)
    const packed = Buffer.alloc(entry.compressedSize)
    readSync(reader.file, packed, 0, packed.length, start)
    const bytes = entry.compressionMethod ? inflated(packed, entry.uncompressedSize) : packed
    if (bytes !== packed) releaseBuffer(packed)
    if (bytes?.length === entry.uncompressedSize) return bytes
    throw new Error(WRONG_SIZE)
  }

  /**
   * The bytes of an entry that isn't compressed, as audio usually is. Each part overwrites the one before: a stream
   * takes new memory for each, which makes a gigabyte several times slower.
   */
  async function* readStored(entry: Entry): AsyncGenerator<Buffer> {
    const { fileDataStart } = await zip.readLocalFileHeaderPromise(entry, { minimal: true })
    const buffer = Buffer.allocUnsafe(Math.min(entry.compressedSize, 4 << 20))
    await using file = await open(path)
    for (let at = 0; at < entry.compressedSize;) {
      const wanted = Math.min(buffer.length, entry.compressedSize - at)
      const { bytesRead } = await file.read(buffer, 0, wanted, fileDataStart + at)
      if (!bytesRead) throw new Error(WRONG_SIZE)
      yield buffer.subarray(0, bytesRead)
      at += bytesRead
    }
  }
  return { zip, size, readAtOnce, readStored }
}
