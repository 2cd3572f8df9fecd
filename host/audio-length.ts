import { open, stat } from 'node:fs/promises'
import { parseFile } from 'music-metadata'
import { readMp3 } from './mp3-frames.ts'

/** `said` is what the file says at its start. Many say nothing, and MP3 files are often wrong. */
export async function secondsOf(path: string, said?: number): Promise<number | undefined> {
  if (/\.mp3$/i.test(path)) {
    const file = await open(path)
    const found = await readMp3(file, (await stat(path)).size).finally(() => file.close())
    return found?.seconds ?? said
  }
  if (said) return said
  const { format } = await parseFile(path, { duration: true, skipCovers: true })
  return format.duration
}
