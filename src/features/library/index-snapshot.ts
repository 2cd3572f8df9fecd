import type { LibraryIndexRow } from '#app/database/entries/library-index.ts'
import { files } from '#app/platform/storage/files.ts'
import { dataDirectory } from '#app/platform/storage/folders.ts'

/** The last index without a search, saved so that the library can appear before the database answers. */
export type LibraryIndexSnapshot = { key: string; entries: readonly LibraryIndexRow[] }

const snapshotFile = () => `${dataDirectory}library-index-v1.txt`

export const encodeLibraryIndex = ({ key, entries }: LibraryIndexSnapshot): string =>
  [key.replaceAll('\n', ' '), ...entries.map(({ letter, uuid }) => `${letter}|${uuid}`)].join('\n')

export function decodeLibraryIndex(text: string): LibraryIndexSnapshot | null {
  const [key, ...lines] = text.split('\n')
  if (!key) return null
  const entries = lines.flatMap((line) => {
    const bar = line.indexOf('|')
    return bar < 1 ? [] : [{ letter: line.slice(0, bar), uuid: line.slice(bar + 1) }]
  })
  return { key, entries }
}

/** Compares only three rows: an outdated snapshot is shown just until the database answers. */
export const libraryIndexChanged = (
  previous: readonly LibraryIndexRow[],
  next: readonly LibraryIndexRow[],
): boolean =>
  previous.length !== next.length ||
  [0, Math.floor(next.length / 2), next.length - 1].some((at) => previous[at]?.uuid !== next[at]?.uuid)

export async function readLibraryIndexSnapshot(): Promise<LibraryIndexSnapshot | null> {
  try {
    const file = snapshotFile()
    return (await files.exists(file)) ? decodeLibraryIndex(await files.readText(file)) : null
  } catch {
    return null
  }
}

export async function writeLibraryIndexSnapshot(snapshot: LibraryIndexSnapshot): Promise<void> {
  try {
    await files.writeText(snapshotFile(), encodeLibraryIndex(snapshot))
  } catch {
    // Without this cache, the next start waits for the database.
  }
}
