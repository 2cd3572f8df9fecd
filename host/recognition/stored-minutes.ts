import { appendFile, mkdir, readFile, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import type { TranscriptWord } from '#app/platform/speech/recognition.ts'
import { placeWhole } from '../files/unfinished.ts'
import { parseJsonLines } from '../json-lines.ts'
import type { RecognizedStretch } from './recognizer.ts'

/** `size` is that of the track's file in bytes, if it lay on the device. */
export type StoredMinute = Pick<RecognizedStretch, 'words' | 'language'> & {
  track: string
  minute: number
  size?: number
}

export const minuteKey = (track: string, minute: number): string => `${track}:${minute}`

/** The recognised minutes of an audiobook, and the file that stores them, one line per minute. */
export function storedMinutes(path: string) {
  /** Where the file has two lines for one minute, the later one counts. */
  const minutes = new Map<string, StoredMinute>()
  /** The lines that the file still lacks: the disk may be full. */
  const unsavedLines = new Map<string, string>()
  let isForgotten = false

  async function save(): Promise<void> {
    const lines = [...unsavedLines]
    if (!lines.length || isForgotten) return
    // A streamed book has no folder yet
    await mkdir(dirname(path), { recursive: true })
    await appendFile(path, lines.map(([, line]) => line).join(''))
    for (const [key] of lines) unsavedLines.delete(key)
  }

  return {
    loaded: readFile(path, 'utf8').then(
      (text) => {
        for (const line of parseJsonLines(text) as StoredMinute[])
          minutes.set(minuteKey(line.track, line.minute), line)
      },
      () => {},
    ),
    has: (track: string, minute: number) => minutes.has(minuteKey(track, minute)),
    isSaved: (track: string, minute: number) =>
      minutes.has(minuteKey(track, minute)) && !unsavedLines.has(minuteKey(track, minute)),
    wordsOf: (track: string, minute: number) => minutes.get(minuteKey(track, minute))?.words,
    all: () => [...minutes.values()],
    /** `shownWords` are used while the host runs, and the minute's own words after that. */
    async add(line: StoredMinute, shownWords: TranscriptWord[]): Promise<void> {
      if (isForgotten) return
      const key = minuteKey(line.track, line.minute)
      minutes.set(key, { ...line, words: shownWords })
      // Begins with a line break, as a full disk may have cut off the line before
      unsavedLines.set(key, `\n${JSON.stringify(line)}`)
      await save()
    },
    save,
    /** Drops the minutes of a track that were recognised in a file of another size. */
    dropOthers(track: string, size: number): void {
      for (const [key, line] of minutes)
        if (line.track === track && line.size !== undefined && line.size !== size) minutes.delete(key)
    },
    async renameTracks(names: ReadonlyMap<string, string>): Promise<void> {
      const lines = [...minutes.values()]
      if (isForgotten || !lines.some(({ track }) => names.has(track))) return
      minutes.clear()
      for (const line of lines) {
        const track = names.get(line.track) ?? line.track
        minutes.set(minuteKey(track, line.minute), { ...line, track })
      }
      const text = [...minutes.values()].map((line) => `\n${JSON.stringify(line)}`).join('')
      await placeWhole(path, (at) => writeFile(at, text))
      unsavedLines.clear()
    },
    /** What is added from now on isn't stored. */
    forget(): void {
      isForgotten = true
    },
  }
}
