import { open } from 'node:fs/promises'
import { parseFile } from 'music-metadata'
import { readAac } from './aac-frames.ts'
import { readMp3 } from './mp3-frames.ts'
import { fileReader } from './range-reader.ts'

/** Formats without a container: they don't state their length, or often a wrong one. */
const readers = { mp3: readMp3, aac: readAac }
const readerOf = (path: string) =>
  readers[/\.(mp3|aac)$/i.exec(path)?.[1]!.toLowerCase() as keyof typeof readers]

/** Null when there is no sound in it. */
export async function readSound(path: string) {
  await using file = await open(path)
  return await readerOf(path)(await fileReader(file))
}

/** `statedSeconds` is the length that the file states at its start. */
export async function secondsOf(path: string, statedSeconds?: number): Promise<number | undefined> {
  if (readerOf(path)) return (await readSound(path))?.seconds ?? statedSeconds
  if (statedSeconds) return statedSeconds
  const { format } = await parseFile(path, { duration: true, skipCovers: true })
  return format.duration
}
