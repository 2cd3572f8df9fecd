import { compact, uniq } from 'es-toolkit/array'
import { getBookRow } from '#app/database/books/book-query.ts'
import { readBookFile } from '#app/database/storage/book-files.ts'
import { getBookManifest } from '#app/features/deep-view/queries.ts'
import { buildSeriesRun, type SeriesRunEntry } from '#app/features/history/series-run.ts'
import { projectSpotInto } from '#app/features/positions/project-spot.ts'
import { chapterWords } from '#app/lib/publication/chapter-text.ts'
import { followLink } from '#app/lib/publication/hrefs.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import { loadSeriesIdentity } from './identity.ts'
import {
  deleteRecap,
  type EntryMemberMap,
  getEntryMemberMap,
  getLatestPosition,
  getStoredRecap,
  type LatestPosition,
  listChapterNames,
  listIndexedNamesForMembers,
  listReadyIndexes,
  listSeriesEntryFacts,
  membersOf,
  type ReadyIndex,
  upsertRecap,
} from './queries.ts'
import {
  buildRecap,
  chapterIndexForHref,
  chapterTitlesFor,
  entityIndexSignature,
  entryBefore,
  nameKeysOf,
  passageAtPlace,
  passageAtProgression,
  RECAP_CHAPTER_WINDOW,
  RECAP_ENDING_SEARCH,
  type RecapFacts,
  recapInputsStamp,
} from './recap.ts'

/** Returns the first copy that has a text, with its manifest. */
async function findText(bookUuids: readonly string[]) {
  for (const bookUuid of bookUuids) {
    const manifest = await getBookManifest(bookUuid)
    if (manifest?.readingOrder?.length) return { bookUuid, manifest }
  }
  return null
}

/** Finds a place in the recording, or in another edition, in this text. */
async function hrefInText(bookUuid: string, place: LatestPosition): Promise<string | undefined> {
  const target = await getBookRow(bookUuid)
  const spot = { sourceBookUuid: place.bookUuid, sourceLocator: place.locator }
  const found = target && (await projectSpotInto({ ...spot, target, kind: 'text', format: 'ebook' }))
  return found?.href
}

/** Returns the chapter that the user is reading or hearing. If the place names none, the progress tells it roughly. */
async function readerChapter(
  textUuid: string | undefined,
  hrefs: readonly string[],
  place: LatestPosition | null,
  progress: number,
): Promise<number | null> {
  const named = chapterIndexForHref(place?.locator.href, hrefs)
  if (named !== null || !textUuid) return named
  return (
    chapterIndexForHref(place && (await hrefInText(textUuid, place)), hrefs) ??
    (progress > 0 ? Math.min(hrefs.length - 1, Math.floor(progress * hrefs.length)) : null)
  )
}

/**
 * Returns the text at a position, read from the chapter's file, because a page turn stores no text. The book need not
 * be open.
 */
async function passageAt(bookUuid: string, { href, type, text, locations }: Locator): Promise<string | null> {
  const stored = passageAtPlace(text?.before, text?.highlight)
  const progression = locations?.progression
  if (stored || progression === undefined || type?.startsWith('audio/')) return stored
  const path = followLink('', href)?.href ?? href
  for (const format of ['ebook', 'readaloud'] as const) {
    try {
      const passage = passageAtProgression(
        chapterWords(await readBookFile(bookUuid, format, path)),
        progression,
      )
      // The file is in another encoding than UTF-8
      return passage?.includes('\uFFFD') ? null : passage
    } catch {
      // This format is not on the device
    }
  }
  return null
}

async function recapFactsFor(
  entry: SeriesRunEntry,
  entryOfBook: EntryMemberMap,
  textIndexes: readonly ReadyIndex[],
  role: 'current' | 'previous',
): Promise<RecapFacts> {
  const members = membersOf(entry.uuid, entryOfBook)
  const position = await getLatestPosition(members)
  const indexedUuid = textIndexes.find(({ bookUuid }) => members.includes(bookUuid))?.bookUuid
  // The indexed copy first, because the names' chapter numbers refer to its reading order
  const text = await findText(uniq(compact([indexedUuid, position?.bookUuid, ...members])))
  const readingOrder = text?.manifest.readingOrder ?? []
  const hrefs = readingOrder.map(({ href }) => href)
  const isPrevious = role === 'previous'
  const chapterIndex = isPrevious
    ? hrefs.length - 1
    : await readerChapter(text?.bookUuid, hrefs, position, entry.progress)
  // The current chapter is left out, because the user hasn't finished it
  const last = isPrevious ? hrefs.length - 1 : (chapterIndex ?? 0) - 1
  const first = Math.max(0, last + 1 - (isPrevious ? RECAP_ENDING_SEARCH : RECAP_CHAPTER_WINDOW))
  return {
    entryUuid: entry.uuid,
    chapterIndex,
    chapterTitles: chapterTitlesFor(readingOrder, text?.manifest.toc),
    chapterNames: indexedUuid && last >= 0 ? await listChapterNames(indexedUuid, first, last) : [],
    lastPassage: position && !isPrevious ? await passageAt(position.bookUuid, position.locator) : null,
    lastReadAt: position?.at ?? entry.lastActivityAt,
  }
}

/** Rebuilds the series' recap if its inputs changed. Returns whether the stored recap was written or deleted. */
export async function refreshSeriesRecap(seriesUuid: string): Promise<boolean> {
  const identity = await loadSeriesIdentity(seriesUuid)
  if (!identity?.key) return false
  const { key: seriesKey, seriesUuids } = identity
  const [facts, stored] = await Promise.all([listSeriesEntryFacts(seriesUuids), getStoredRecap(seriesKey)])
  async function dropStored() {
    if (stored) await deleteRecap(seriesKey)
    return stored !== null
  }
  const run = buildSeriesRun(facts)
  const { leftOff } = run
  if (!leftOff || run.state === 'unstarted') return dropStored()

  const entryOfBook = await getEntryMemberMap(run.entries.map(({ uuid }) => uuid))
  const bookUuids = [...entryOfBook.keys()]
  const [indexes, position] = await Promise.all([
    listReadyIndexes(bookUuids),
    getLatestPosition(membersOf(leftOff.uuid, entryOfBook)),
  ])
  const textIndexes = indexes.filter(({ source }) => source !== 'audio')
  const previousEntry = entryBefore(run, leftOff)
  const stamp = recapInputsStamp({
    entryUuid: leftOff.uuid,
    lastReadAt: position?.at ?? leftOff.lastActivityAt,
    previousEntryUuid: previousEntry?.uuid ?? null,
    entityIndexes: entityIndexSignature(textIndexes),
  })
  if (stored?.inputsStamp === stamp) return false

  const [current, previous, names] = await Promise.all([
    recapFactsFor(leftOff, entryOfBook, textIndexes, 'current'),
    previousEntry && recapFactsFor(previousEntry, entryOfBook, textIndexes, 'previous'),
    listIndexedNamesForMembers(bookUuids),
  ])
  function earlierNameKeys(bookOrder: number) {
    const earlier = new Set(
      run.entries
        .filter(({ order }) => order < bookOrder)
        .flatMap(({ uuid }) => membersOf(uuid, entryOfBook)),
    )
    return nameKeysOf(names.filter(({ source, bookUuid }) => source !== 'audio' && earlier.has(bookUuid)))
  }
  const payload = buildRecap({ seriesKey, run, current, previous, earlierNameKeys })
  return payload ? upsertRecap(payload, stamp) : dropStored()
}
