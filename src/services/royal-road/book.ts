import { sortBy } from 'es-toolkit/array'
import { withTimeout } from 'es-toolkit/promise'
import { sql } from 'kysely'
import { logger } from '#app/core/logging/logger.ts'
import { isPublicationRetained } from '#app/core/native/storyteller.ts'
import { getBookRow } from '#app/database/books/book-query.ts'
import { createBook, updateBook } from '#app/database/books/books.ts'
import { db } from '#app/database/handles.ts'
import { decodeJsonObject } from '#app/database/json-columns.ts'
import { getBookPosition } from '#app/database/positions/positions.ts'
import { getDownloadStatus } from '#app/features/downloads/queries.ts'
import {
  addPicturesToPackage,
  contentFile,
  createContentFolder,
  fileSafeId,
  listContentFiles,
  readStateFile,
  reopenPublication,
  serialFolder,
  writePackage,
} from '#app/features/serials/epub-folder.ts'
import { completeChapter } from '#app/features/serials/pictures.ts'
import { reconcileSerialProgress } from '#app/features/serials/progress.ts'
import { keepPlaceInChapter } from '#app/features/serials/rewritten-chapters.ts'
import { ROYAL_ROAD_IDENTIFIER_PREFIX, withSourceLink } from '#app/features/serials/serial-kinds.ts'
import { wrapInDocument } from '#app/features/serials/xhtml.ts'
import { syncErrorMessage } from '#app/lib/error-text.ts'
import { isRecord } from '#app/lib/is-record.ts'
import { chapterWords } from '#app/lib/publication/chapter-text.ts'
import { type PackedSizes, packedSizesFile } from '#app/lib/publication/packed-sizes.ts'
import { createSerializer } from '#app/lib/serialized.ts'
import { createKeyedSingleFlight } from '#app/lib/single-flight.ts'
import { emitNativeEvent } from '#app/platform/bridge/native-events.ts'
import { randomUUID } from '#app/platform/random.ts'
import { files } from '#app/platform/storage/files.ts'
import {
  chapterBody,
  chapterHref,
  chapterIdFromHref,
  chaptersToLoad,
  placeholderBody,
  removedBody,
  storyOrder,
} from './book-plan.ts'
import type { RoyalRoadChapter } from './chapters.ts'
import { fictionUrl } from './fiction.ts'
import { loadChapterPage, loadStoryPage, type PageOptions, RoyalRoadPageError } from './page-loader.ts'
import { chapterPageUrl } from './page-script.ts'
import {
  getRoyalRoadFollow,
  linkEarlierBook,
  listRoyalRoadFollows,
  markRoyalRoadChapterOpened,
  recordRoyalRoadStory,
  type RoyalRoadFollow,
  setRoyalRoadBook,
} from './queries.ts'

/* A story's book has a file for every known chapter. It holds a placeholder until the chapter's page is loaded. */

const STATE_FILE = 'lectern-royal-road.json'
/**
 * How long a loaded chapter is used. The site doesn't say when an author has rewritten a chapter, so it is then read
 * again when the user gets near it.
 */
const READ_AGAIN_MS = 86_400_000
/** How long a book that is on the device waits for its story's page. Chapters found later come when it is opened next. */
const MAX_OPEN_DELAY_MS = 5000
/** The compressed size of a usual chapter: five pages. */
const USUAL_CHAPTER_BYTES = 5 * 1024

/**
 * Runs changes of a book one after another. Otherwise a placeholder could replace a chapter that has just been loaded.
 */
const withFolderLock = createSerializer()
const joinChapterLoad = createKeyedSingleFlight<void>()
const lastSeenChapters = new Map<string, string>()

const hrefInBook = (chapterId: string) => `OEBPS/${chapterHref(chapterId)}`

type LoadState = {
  /** When each chapter was last loaded, by its id. */
  times: Map<string, number>
  /** Whether the texts have the same length as when the book's pages were last counted. */
  isCounted: boolean
}
async function readLoadState(bookUuid: string): Promise<LoadState> {
  const { loaded, loadedAt, isCounted } = (await readStateFile(bookUuid, STATE_FILE)) ?? {}
  const times = isRecord(loadedAt) ? loadedAt : {}
  const ids = Array.isArray(loaded) ? loaded.filter((id) => typeof id === 'string') : []
  return { times: new Map(ids.map((id) => [id, Number(times[id]) || 0])), isCounted: isCounted === true }
}
const readLoadTimes = async (bookUuid: string) => (await readLoadState(bookUuid)).times
const writeLoadState = (bookUuid: string, { times, isCounted }: LoadState) =>
  files.writeText(
    contentFile(bookUuid, STATE_FILE),
    JSON.stringify({ loaded: [...times.keys()], loadedAt: Object.fromEntries(times), isCounted }),
  )
async function noteLoaded(bookUuid: string, chapterId: string, { hasNewText = false } = {}): Promise<void> {
  const { times, isCounted } = await readLoadState(bookUuid)
  times.set(chapterId, Date.now())
  await writeLoadState(bookUuid, { times, isCounted: isCounted && !hasNewText })
}
const currentIds = (times: ReadonlyMap<string, number>): Set<string> =>
  new Set([...times].flatMap(([id, at]) => (at + READ_AGAIN_MS > Date.now() ? id : [])))

const writeChapter = (bookUuid: string, { id, title }: RoyalRoadChapter, body: string) =>
  files.writeText(contentFile(bookUuid, chapterHref(id)), wrapInDocument(body, title))

/**
 * Returns whether the author has rewritten the chapter. A much shorter text doesn't count: authors who sell a story
 * elsewhere often replace its chapters by a few lines, and the user keeps the old text.
 */
function isRewritten(before: string, after: string): boolean {
  const [old, next] = [chapterWords(before), chapterWords(after)]
  return old !== next && next.length * 2 > old.length
}

/** Reads the story's page when chapters may be missing, because the feed lists only recent ones. */
async function ensureStory(follow: RoyalRoadFollow, options?: PageOptions): Promise<RoyalRoadFollow> {
  if (follow.tocLoadedAt) return follow
  await recordRoyalRoadStory(follow.fictionId, await loadStoryPage(fictionUrl(follow.fictionId), options))
  return (await getRoyalRoadFollow(follow.fictionId)) ?? follow
}

async function ensureBook({
  fictionId,
  title,
  author,
  coverUrl,
  ...follow
}: RoyalRoadFollow): Promise<string> {
  const bookUuid = follow.bookUuid ?? (await linkEarlierBook(fictionId))
  const book = bookUuid ? await getBookRow(bookUuid) : null
  const description = withSourceLink(
    book?.description ?? null,
    fictionUrl(fictionId),
    `${title} on Royal Road`,
  )
  // Lets a backup find the book on another computer where the story is followed too
  const localContentKey = `royal-road:${fictionId}`
  if (book) {
    if (description !== book.description) await updateBook(book.uuid, { description })
    await db
      .updateTable('book')
      .set({ localContentKey })
      .where('uuid', '=', book.uuid)
      .where('localContentKey', 'is', null)
      .execute()
    return book.uuid
  }
  const uuid = randomUUID()
  await createBook(
    { uuid, title, description, localContentKey, ebookCoverUrl: coverUrl, language: 'en' },
    {
      ebook: { uuid: randomUUID() },
      creators: author ? [{ uuid: randomUUID(), name: author, fileAs: author, role: 'aut' }] : [],
    },
  )
  await setRoyalRoadBook(fictionId, uuid)
  return uuid
}

/**
 * Lets every chapter that isn't loaded count as many pages as a usual one, about 2,000 words. Otherwise the book would
 * seem nearly finished after a few chapters.
 */
async function estimatePages(
  bookUuid: string,
  plan: readonly RoyalRoadChapter[],
  times: LoadState['times'],
): Promise<void> {
  const encoder = new TextEncoder()
  const sizes: PackedSizes = {}
  for (const chapter of plan)
    if (!times.has(chapter.id)) {
      const { length } = encoder.encode(wrapInDocument(placeholderBody(chapter), chapter.title))
      sizes[hrefInBook(chapter.id)] = [length, USUAL_CHAPTER_BYTES]
    }
  await files.writeText(serialFolder(bookUuid) + packedSizesFile, JSON.stringify(sizes))
}

const buildBook = (
  bookUuid: string,
  { fictionId, title, author }: RoyalRoadFollow,
  plan: readonly RoyalRoadChapter[],
) =>
  withFolderLock(bookUuid, async () => {
    await createContentFolder(bookUuid)
    const existing = await listContentFiles(bookUuid)
    for (const chapter of plan)
      if (!existing.has(chapterHref(chapter.id)))
        await writeChapter(bookUuid, chapter, placeholderBody(chapter))
    await writePackage(bookUuid, {
      identifier: ROYAL_ROAD_IDENTIFIER_PREFIX + fictionId,
      title,
      author,
      contentsHeading: 'Contents',
      chapters: plan.map((chapter) => ({
        id: `c${fileSafeId(chapter.id)}`,
        href: chapterHref(chapter.id),
        title: chapter.title,
      })),
    })
    const times = await readLoadTimes(bookUuid)
    await estimatePages(bookUuid, plan, times)
    const { positions, columns } = await reopenPublication(bookUuid)
    await db
      .updateTable('ebook')
      .set({ ...columns, downloadStatus: 'DOWNLOADED', downloadProgress: 100 })
      .where('bookUuid', '=', bookUuid)
      .execute()
    await reconcileSerialProgress(bookUuid, positions)
    await writeLoadState(bookUuid, { times, isCounted: true })
  })

/** Loads a chapter once, even if opening it and the reader showing it both request it. */
const loadChapter = (bookUuid: string, chapter: RoyalRoadChapter) =>
  joinChapterLoad(`${bookUuid} ${chapter.id}`, async () => {
    const times = await readLoadTimes(bookUuid)
    if (currentIds(times).has(chapter.id)) return
    const isLoaded = times.has(chapter.id)
    const address = chapterPageUrl(chapter)
    const page = await loadChapterPage(address, { mayAsk: !isLoaded }).catch((error: unknown) => {
      if (error instanceof RoyalRoadPageError && error.reason === 'missing') return null
      throw error
    })
    const written = await withFolderLock(bookUuid, async () => {
      if (!(await getBookRow(bookUuid))) throw new Error('The book was removed from the library.')
      await createContentFolder(bookUuid)
      if (!page) {
        // One that was never loaded isn't marked, so that it is read if it appears again
        if (isLoaded) await noteLoaded(bookUuid, chapter.id)
        else await writeChapter(bookUuid, chapter, removedBody(chapter))
        return isLoaded ? null : []
      }
      const body = chapterBody(chapter, page)
      const file = contentFile(bookUuid, chapterHref(chapter.id))
      const before = isLoaded ? await files.readText(file) : null
      if (before !== null && !isRewritten(before, wrapInDocument(body, chapter.title))) {
        await noteLoaded(bookUuid, chapter.id)
        return null
      }
      const complete = await completeChapter(bookUuid, {
        id: fileSafeId(chapter.id),
        body,
        page: address,
        existing: await listContentFiles(bookUuid),
      })
      await writeChapter(bookUuid, chapter, complete.body)
      if (before !== null)
        await keepPlaceInChapter(bookUuid, hrefInBook(chapter.id), before, await files.readText(file))
      await addPicturesToPackage(bookUuid, complete.pictures)
      await noteLoaded(bookUuid, chapter.id, { hasNewText: true })
      return complete.pictures
    })
    // The reader prepares the next chapter in advance, and may have its placeholder
    if (written)
      emitNativeEvent('chapterRewritten', {
        bookUuid,
        href: hrefInBook(chapter.id),
        newFiles: written.map((name) => `OEBPS/${name}`),
      })
  })

/** Loads the following chapters, new ones first, up to the first that fails. Never rejects. */
async function readAhead(bookUuid: string, chapters: readonly RoyalRoadChapter[]): Promise<void> {
  try {
    const times = await readLoadTimes(bookUuid)
    for (const chapter of sortBy(chapters, [({ id }) => times.has(id)])) await loadChapter(bookUuid, chapter)
  } catch (error) {
    logger.info(`[royalRoadVoduro] read-ahead stopped: ${syncErrorMessage(error)}`)
  }
}

async function savedChapterId(bookUuid: string): Promise<string | null> {
  const href = decodeJsonObject((await getBookPosition(bookUuid))?.locator)?.href
  return typeof href === 'string' ? chapterIdFromHref(href) : null
}

async function openUpdatedBook(follow: RoyalRoadFollow, chapterId: string | null) {
  const { fictionId } = follow
  const story = await ensureStory(follow)
  const bookUuid = await ensureBook(story)
  const plan = storyOrder(story.chapters)
  const saved = chapterId ? null : await savedChapterId(bookUuid)
  const target = chapterId ?? saved ?? plan[0]?.id
  if (!target) throw new Error('This story has no chapters yet.')

  const times = await readLoadTimes(bookUuid)
  const wanted = chaptersToLoad(plan, target, currentIds(times))
  if (wanted[0]?.id === target && !times.has(target)) await loadChapter(bookUuid, wanted[0])
  await buildBook(bookUuid, story, plan)
  await markRoyalRoadChapterOpened(fictionId, target)
  void readAhead(bookUuid, wanted)
  return { bookUuid, href: hrefInBook(target), resume: target === saved }
}

const hasFiles = async (bookUuid: string) =>
  (await getDownloadStatus({ bookUuid, format: 'ebook' })) === 'DOWNLOADED' &&
  (await files.exists(contentFile(bookUuid, 'content.opf')))

/**
 * Prepares the story's book for reading at the given chapter, else at the saved one, else at the first. Unless `resume`
 * is true, the caller must move the reader to `href`.
 */
export async function openRoyalRoadChapter(fictionId: string, chapterId: string | null) {
  const follow = await getRoyalRoadFollow(fictionId)
  if (!follow) throw new Error("This story isn't followed any more.")
  try {
    return await openUpdatedBook(follow, chapterId)
  } catch (error) {
    // What was loaded before can be read without the site
    const { bookUuid } = follow
    const target = bookUuid && (chapterId ?? (await savedChapterId(bookUuid)))
    if (!target || !(await readLoadTimes(bookUuid)).has(target) || !(await hasFiles(bookUuid))) throw error
    return { bookUuid, href: hrefInBook(target), resume: !chapterId }
  }
}

/** Returns whether the book has changed. */
export async function updateRoyalRoadBook(
  bookUuid: string,
  fictionId: string,
  options?: PageOptions,
): Promise<boolean> {
  // New chapters can follow the one that was seen last, or it failed to load
  lastSeenChapters.delete(bookUuid)
  const follow = await getRoyalRoadFollow(fictionId)
  if (!follow) return false
  if (!(await hasFiles(bookUuid))) await openRoyalRoadChapter(fictionId, null)
  else {
    const reading = withTimeout(() => ensureStory(follow, options), MAX_OPEN_DELAY_MS)
    const story = await reading.catch((error: unknown) => {
      logger.info(`[royalRoadVoduro] the book stays as it is: ${syncErrorMessage(error)}`)
    })
    if (!story) return false
    const ebook = await db
      .selectFrom('ebook')
      .select(sql<number>`json_array_length(manifest, '$.readingOrder')`.as('chapterCount'))
      .where('bookUuid', '=', bookUuid)
      .executeTakeFirst()
    const isComplete = ebook?.chapterCount === story.chapters.length
    if (isComplete && (await readLoadState(bookUuid)).isCounted) return false
    await buildBook(bookUuid, story, storyOrder(story.chapters))
  }
  return true
}

/**
 * Adds the chapters that were found to the books on this device, so that a finished one isn't finished any more. A book
 * that is on screen gets them when it is opened again. Returns whether a book has changed.
 */
export async function updateClosedRoyalRoadBooks(isOverBudget: () => boolean): Promise<boolean> {
  let hasChanged = false
  for (const { fictionId, bookUuid } of await listRoyalRoadFollows()) {
    if (isOverBudget()) break
    if (!bookUuid || isPublicationRetained(bookUuid) || !(await hasFiles(bookUuid))) continue
    hasChanged = (await updateRoyalRoadBook(bookUuid, fictionId, { mayAsk: false })) || hasChanged
  }
  return hasChanged
}

/** When the reader enters another chapter, marks it opened and loads the chapters ahead of it. */
export async function loadAheadOfVoduro(
  bookUuid: string,
  fictionId: string,
  href: string,
  onOpened: () => void,
): Promise<void> {
  const chapterId = chapterIdFromHref(href)
  if (!chapterId || lastSeenChapters.get(bookUuid) === chapterId) return
  lastSeenChapters.set(bookUuid, chapterId)
  const follow = await getRoyalRoadFollow(fictionId)
  if (!follow) return
  await markRoyalRoadChapterOpened(fictionId, chapterId)
  onOpened()
  await readAhead(
    bookUuid,
    chaptersToLoad(storyOrder(follow.chapters), chapterId, currentIds(await readLoadTimes(bookUuid))),
  )
}
