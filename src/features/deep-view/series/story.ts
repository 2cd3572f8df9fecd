import { pick } from 'es-toolkit/object'
import { listReadingSessionsForMembers } from '#app/database/shelves/reading-sessions.ts'
import {
  type BookIndexPlan,
  planAudioIndexJobs,
  planBookIndexes,
  resumableAudioJobs,
} from '#app/features/deep-view/planning.ts'
import { listDeepViewCandidates } from '#app/features/deep-view/queries.ts'
import { buildSeriesRun, type SeriesRun } from '#app/features/history/series-run.ts'
import { deriveSeriesHistory, type SeriesHistory } from '#app/features/history/session-history.ts'
import type { DeepViewJob } from '#app/store/actions.ts'
import { mergeCrossBookEntities, preferTextNames, type SeriesEntity, type VoduroPlace } from './entities.ts'
import { loadSeriesIdentity, type SeriesIdentity } from './identity.ts'
import {
  type EntryMemberMap,
  getEntryMemberMap,
  getStoredRecap,
  type IndexedName,
  listIndexedNamesForMembers,
  listReadyIndexes,
  listSeriesEntryFacts,
  membersOf,
  type ReadyIndex,
} from './queries.ts'
import { parseRecapPayload, type RecapPayload } from './recap.ts'
import { getUniverseForSeries, type Universe } from './universes.ts'

/** What the page of a series shows about its story. */
export type SeriesLectern = SeriesIdentity & {
  run: SeriesRun
  history: SeriesHistory
  /** Only names up to the user's position, unless spoilers are switched on. */
  entities: SeriesEntity[]
  hiddenEntityCount: number
  indexedBookCount: number
  bookIndexes: BookIndexPlan[]
  /** Indexes that were waiting for a transcript which is now complete. */
  resumeAudioJobs: DeepViewJob[]
  universe: Pick<Universe, 'uuid' | 'name' | 'seriesKeys'> | null
  recap: RecapPayload | null
}

/** Estimates the chapter from the progress. The last chapter with a new name counts as the end of the book. */
function estimatedChapter(
  entryUuid: string,
  progress: number,
  names: readonly IndexedName[],
  entryOfBook: EntryMemberMap,
): number | null {
  const firstChapters = names
    .filter(({ bookUuid }) => entryOfBook.get(bookUuid) === entryUuid)
    .flatMap(({ firstChapterIndex }) => firstChapterIndex ?? [])
  if (!firstChapters.length) return null
  const last = Math.max(...firstChapters)
  return Math.min(last, Math.floor(Math.max(0, progress) * (last + 1)))
}

/** Returns null when nothing is a spoiler. */
function voduroPlaceFor(
  { state, leftOff }: SeriesRun,
  recap: RecapPayload | null,
  names: readonly IndexedName[],
  entryOfBook: EntryMemberMap,
): VoduroPlace | null {
  if (state === 'finished') return null
  if (!leftOff) return { order: 0, chapterIndex: null }
  const { uuid, order, progress } = leftOff
  if (leftOff.state === 'unread') return { order: order - 1, chapterIndex: null }
  // The recap counts the ebook's chapters, and an index from audio counts stretches of ten minutes
  const isFromText = names.some(
    ({ bookUuid, source }) => entryOfBook.get(bookUuid) === uuid && source !== 'audio',
  )
  const known = isFromText && recap?.voduroBookOrder === order ? recap.voduroChapterIndex : null
  return { order, chapterIndex: known ?? estimatedChapter(uuid, progress, names, entryOfBook) }
}

/** Only reads the database. `refreshSeriesRecap` updates the stored recap. */
export async function loadSeriesLectern(
  seriesUuid: string,
  { showSpoilers = false }: { showSpoilers?: boolean } = {},
): Promise<SeriesLectern | null> {
  const identity = await loadSeriesIdentity(seriesUuid)
  if (!identity) return null
  const { key, seriesUuids } = identity
  const run = buildSeriesRun(await listSeriesEntryFacts(seriesUuids))
  const entryUuids = run.entries.map(({ uuid }) => uuid)
  const entryOfBook = await getEntryMemberMap(entryUuids)
  const bookUuids = [...entryOfBook.keys()]
  const [sessions, allNames, indexes, universe, storedRecap, candidates] = await Promise.all([
    listReadingSessionsForMembers(bookUuids),
    listIndexedNamesForMembers(bookUuids),
    listReadyIndexes(bookUuids),
    key ? getUniverseForSeries(key) : null,
    key ? getStoredRecap(key) : null,
    listDeepViewCandidates(bookUuids),
  ])

  const entriesOf = (ready: readonly ReadyIndex[]) =>
    new Set(ready.flatMap(({ bookUuid }) => entryOfBook.get(bookUuid) ?? []))
  const names = preferTextNames(
    allNames,
    entryOfBook,
    entriesOf(indexes.filter(({ source }) => source !== 'audio')),
  )
  const orderOfEntry = new Map(run.entries.map(({ uuid, order }) => [uuid, order]))
  const recap = parseRecapPayload(storedRecap?.payload)
  const place = showSpoilers ? null : voduroPlaceFor(run, recap, names, entryOfBook)
  const allEntities = mergeCrossBookEntities(names, entryOfBook, orderOfEntry)
  const entities = place ? mergeCrossBookEntities(names, entryOfBook, orderOfEntry, place) : allEntities
  const entries = entryUuids.map((entryUuid) => ({ entryUuid, members: membersOf(entryUuid, entryOfBook) }))
  return {
    ...identity,
    run,
    history: deriveSeriesHistory(sessions, entryOfBook, entryUuids),
    entities,
    hiddenEntityCount: allEntities.length - entities.length,
    indexedBookCount: entriesOf(indexes).size,
    bookIndexes: planBookIndexes(entries, candidates),
    resumeAudioJobs: resumableAudioJobs(planAudioIndexJobs(entries, candidates), candidates),
    universe: universe && pick(universe, ['uuid', 'name', 'seriesKeys']),
    recap,
  }
}
