import { sortBy } from 'es-toolkit/array'
import { sql } from 'kysely'
import { logger } from '#app/core/logging/logger.ts'
import { getBookRow } from '#app/database/books/book-query.ts'
import { db } from '#app/database/handles.ts'
import { outdateIndex } from '#app/features/deep-view/queries.ts'
import { getDownloadStatus } from '#app/features/downloads/queries.ts'
import {
  addPicturesToPackage,
  contentFile,
  contentHref,
  createContentFolder,
  fileSafeId,
  hasContents,
  listContentFiles,
  reopenPublication,
  serialFolder,
  type SerialPackage,
  writePackage,
} from '#app/features/serials/epub-folder.ts'
import { completeChapter } from '#app/features/serials/pictures.ts'
import { reconcileSerialProgress } from '#app/features/serials/progress.ts'
import { isCutShort, keepPlaceInChapter } from '#app/features/serials/rewritten-chapters.ts'
import { ROYAL_ROAD_IDENTIFIER_PREFIX } from '#app/features/serials/serial-kinds.ts'
import { wrapInDocument } from '#app/features/serials/xhtml.ts'
import { createSerializer } from '#app/lib/async/serialized.ts'
import { createKeyedSingleFlight } from '#app/lib/async/single-flight.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { chapterWords } from '#app/lib/publication/chapter-text.ts'
import { type PackedSizes, packedSizesFile } from '#app/lib/publication/packed-sizes.ts'
import { emitNativeEvent } from '#app/platform/bridge/native-events.ts'
import { files } from '#app/platform/storage/files.ts'
import { publications } from '#app/platform/storage/publications.ts'
import { chapterBody, chapterHref, chaptersToLoad, placeholderBody, removedBody } from './book-plan.ts'
import type { RoyalRoadChapter } from './chapters.ts'
import {
  currentIds,
  type LoadState,
  noteLoaded,
  readLoadState,
  readLoadTimes,
  writeLoadState,
} from './load-state.ts'
import { loadChapterPage, RoyalRoadPageError } from './page-loader.ts'
import { chapterPageUrl } from './page-script.ts'
import type { RoyalRoadFollow } from './queries.ts'

/* A story's book has a file for every known chapter. It holds a placeholder until the chapter's page is loaded. */

/** The compressed size of a usual chapter: five pages. */
const USUAL_CHAPTER_BYTES = 5 * 1024

/**
 * Runs changes of a book one after another. Otherwise a placeholder could replace a chapter that has just been loaded.
 */
const withFolderLock = createSerializer()
const joinChapterLoad = createKeyedSingleFlight<void>()

export const hrefInBook = (chapterId: string) => contentHref(chapterHref(chapterId))

const writeChapter = (bookUuid: string, { id, title }: RoyalRoadChapter, body: string) =>
  files.writeText(contentFile(bookUuid, chapterHref(id)), wrapInDocument(body, title))

function isRewritten(before: string, after: string): boolean {
  const [old, next] = [chapterWords(before), chapterWords(after)]
  return old !== next && !isCutShort(old, next)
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
  const sizes: PackedSizes = {}
  await Promise.all(
    plan.map(async ({ id }) => {
      if (times.has(id)) return
      const { size } = await files.information(contentFile(bookUuid, chapterHref(id)))
      sizes[hrefInBook(id)] = [size, USUAL_CHAPTER_BYTES]
    }),
  )
  await files.writeText(serialFolder(bookUuid) + packedSizesFile, JSON.stringify(sizes))
}

const packageOf = (
  { fictionId, title, author }: RoyalRoadFollow,
  plan: readonly RoyalRoadChapter[],
): SerialPackage => ({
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

/** Returns whether the book has the story's chapters under their present names, and its pages are counted. */
export async function isUpToDate(
  bookUuid: string,
  story: RoyalRoadFollow,
  plan: readonly RoyalRoadChapter[],
): Promise<boolean> {
  // After a restore, the row can be older than the files
  const stored = await db
    .selectFrom('ebook')
    .select(sql<number>`json_array_length(manifest, '$.readingOrder')`.as('chapterCount'))
    .where('bookUuid', '=', bookUuid)
    .executeTakeFirst()
  return (
    stored?.chapterCount === plan.length &&
    (await readLoadState(bookUuid)).isCounted &&
    hasContents(bookUuid, packageOf(story, plan))
  )
}

/** Adds placeholders for new chapters, writes the table of contents, and counts the book's pages again. */
export const buildBook = (bookUuid: string, story: RoyalRoadFollow, plan: readonly RoyalRoadChapter[]) =>
  withFolderLock(bookUuid, async () => {
    await createContentFolder(bookUuid)
    const existing = await listContentFiles(bookUuid)
    const { times, isFollowed: wasFollowed } = await readLoadState(bookUuid)
    // If the app is closed before all is stored, the next update begins anew
    await writeLoadState(bookUuid, { times, isCounted: false, isFollowed: wasFollowed })
    for (const chapter of plan)
      if (!existing.has(chapterHref(chapter.id)) || (!wasFollowed && !times.has(chapter.id)))
        await writeChapter(bookUuid, chapter, placeholderBody(chapter))
    await writePackage(bookUuid, packageOf(story, plan))
    await estimatePages(bookUuid, plan, times)
    const { positions, columns } = await reopenPublication(bookUuid)
    await db
      .updateTable('ebook')
      .set({ ...columns, downloadStatus: 'DOWNLOADED', downloadProgress: 100 })
      .where('bookUuid', '=', bookUuid)
      .execute()
    await reconcileSerialProgress(bookUuid, positions)
    await writeLoadState(bookUuid, { times, isCounted: true, isFollowed: true })
  })

/** Lets the chapters that aren't loaded say that they won't be, until the story is followed again. */
export const markUnfollowed = (bookUuid: string, chapters: readonly RoyalRoadChapter[]) =>
  withFolderLock(bookUuid, async () => {
    const existing = await listContentFiles(bookUuid)
    const { times } = await readLoadState(bookUuid)
    const keptChapters = chapters.filter(({ id }) => times.has(id))
    const state = { times, isCounted: false, isFollowed: false, keptChapters }
    for (const chapter of chapters)
      if (existing.has(chapterHref(chapter.id)) && !times.has(chapter.id))
        await writeChapter(bookUuid, chapter, placeholderBody(chapter, false))
    await estimatePages(bookUuid, chapters, times)
    await writeLoadState(bookUuid, state)
  })

/** Loads a chapter once, even if opening it and the reader showing it both request it. */
export const loadChapter = (bookUuid: string, chapter: RoyalRoadChapter) =>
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
      await outdateIndex(bookUuid, 'text')
      return complete.pictures
    })
    if (!written) return
    const href = hrefInBook(chapter.id)
    await publications.forgetText(bookUuid, { href })
    // The reader prepares the next chapter in advance, and may have its placeholder
    emitNativeEvent('chapterRewritten', { bookUuid, href, newFiles: written.map(contentHref) })
  })

/** Loads the chapter and those after it, new ones first, up to the first that fails. Never rejects. */
export async function readAhead(bookUuid: string, plan: readonly RoyalRoadChapter[], chapterId: string) {
  try {
    const times = await readLoadTimes(bookUuid)
    const wanted = chaptersToLoad(plan, chapterId, currentIds(times))
    for (const chapter of sortBy(wanted, [({ id }) => times.has(id)])) await loadChapter(bookUuid, chapter)
  } catch (error) {
    logger.info(`[royalRoadVoduro] read-ahead stopped: ${syncErrorMessage(error)}`)
  }
}

export const hasFiles = async (bookUuid: string) =>
  (await getDownloadStatus({ bookUuid, format: 'ebook' })) === 'DOWNLOADED' &&
  (await files.exists(contentFile(bookUuid, 'content.opf')))
