import { contentFile, listContentFiles, readStateFile } from '#app/features/serials/epub-folder.ts'
import { isRecord } from '#app/lib/json/is-record.ts'
import { isUnloadedChapter } from '#app/lib/publication/unloaded-chapter.ts'
import { files } from '#app/platform/storage/files.ts'
import { chapterIdFromHref } from './book-plan.ts'
import type { RoyalRoadChapter } from './chapters.ts'

/* A file in the book's folder says which chapters are loaded. The others are placeholders. */

const STATE_FILE = 'lectern-royal-road.json'
/**
 * How long a loaded chapter is used. The site doesn't say when an author has rewritten a chapter, so it is then read
 * again when the user gets near it.
 */
const READ_AGAIN_MS = 86_400_000

export type LoadState = {
  /** When each chapter was last loaded, by its id. */
  times: Map<string, number>
  /** Whether the texts have the same length as when the book's pages were last counted. */
  isCounted: boolean
  /** What the placeholders say. */
  isFollowed: boolean
  /** The loaded chapters of a story that isn't followed any more. Its author may take them off the site. */
  keptChapters?: RoyalRoadChapter[]
}
/** For a book that lost this file in a power cut: its author may have taken loaded chapters off the site since. */
async function findLoaded(bookUuid: string): Promise<string[]> {
  const loaded: string[] = []
  for (const name of await listContentFiles(bookUuid)) {
    const id = chapterIdFromHref(name)
    const markup = id && (await files.readText(contentFile(bookUuid, name)))
    if (markup && !isUnloadedChapter(markup)) loaded.push(id)
  }
  return loaded
}
export async function readLoadState(bookUuid: string): Promise<LoadState> {
  const { loaded, loadedAt, isCounted, isFollowed, keptChapters } =
    (await readStateFile(bookUuid, STATE_FILE)) ?? {}
  const times = isRecord(loadedAt) ? loadedAt : {}
  const ids = Array.isArray(loaded)
    ? loaded.filter((id) => typeof id === 'string')
    : await findLoaded(bookUuid)
  return {
    times: new Map(ids.map((id) => [id, Number(times[id]) || 0])),
    isCounted: isCounted === true,
    isFollowed: isFollowed !== false,
    ...(Array.isArray(keptChapters) && { keptChapters }),
  }
}
export const readLoadTimes = async (bookUuid: string) => (await readLoadState(bookUuid)).times
export const writeLoadState = (bookUuid: string, { times, ...flags }: LoadState) =>
  files.writeText(
    contentFile(bookUuid, STATE_FILE),
    JSON.stringify({ loaded: [...times.keys()], loadedAt: Object.fromEntries(times), ...flags }),
  )
export async function noteLoaded(
  bookUuid: string,
  chapterId: string,
  { hasNewText = false } = {},
): Promise<void> {
  const state = await readLoadState(bookUuid)
  state.times.set(chapterId, Date.now())
  await writeLoadState(bookUuid, { ...state, isCounted: state.isCounted && !hasNewText })
}
/** Returns the chapters that need not be read again. */
export const currentIds = (times: ReadonlyMap<string, number>): Set<string> =>
  new Set([...times].flatMap(([id, at]) => (at + READ_AGAIN_MS > Date.now() ? id : [])))
