import { sql } from 'kysely'
import { bookIsRoyalRoad } from '#app/database/books/serials.ts'
import { db } from '#app/database/handles.ts'
import { decodeJsonColumn } from '#app/database/json-columns.ts'
import { readRow } from '#app/database/read-row.ts'
import type { TableRow, TableRowChange } from '#app/database/schema.ts'
import { updateRows } from '#app/database/update-rows.ts'
import { sourceLinkParagraph } from '#app/features/serials/serial-kinds.ts'
import {
  chaptersToNotify,
  mergeChapters,
  newestPublishedAt,
  type RoyalRoadChapter,
  unreadChapters,
} from './chapters.ts'
import { fictionUrl } from './fiction.ts'

type FictionRow = TableRow<'royalRoadFiction'>
type FictionChange = TableRowChange<'royalRoadFiction'>
export type RoyalRoadFeed = { title: string; chapters: RoyalRoadChapter[] }
export type RoyalRoadFollow = ReturnType<typeof toFollow>

function jsonArray<Item>(stored: unknown): Item[] {
  const value = decodeJsonColumn(stored)
  return Array.isArray(value) ? value : []
}

function toFollow(stored: FictionRow) {
  const { notifiedThroughAt: _, ...row } = stored
  const chapters = jsonArray<RoyalRoadChapter>(row.chapters)
  const openedChapterIds = jsonArray<string>(row.openedChapterIds)
  const unreadCount = unreadChapters(chapters, row.readThroughAt, new Set(openedChapterIds)).length
  return { ...row, chapters, openedChapterIds, unreadCount, notify: row.notify !== 0 }
}

const selectFiction = (fictionId: string, handle = db) =>
  handle.selectFrom('royalRoadFiction').selectAll().where('fictionId', '=', fictionId).executeTakeFirst()

async function updateFiction(fictionId: string, change: FictionChange, handle = db): Promise<void> {
  await handle.updateTable('royalRoadFiction').set(change).where('fictionId', '=', fictionId).execute()
}

/** Changes a story in one transaction, so that a feed check and a page load can't overwrite each other's chapters. */
const changeFiction = (
  fictionId: string,
  change: (follow: RoyalRoadFollow, row: FictionRow) => FictionChange | null,
) =>
  db.transaction().execute(async (transaction) => {
    const row = await selectFiction(fictionId, transaction)
    const values = row && change(toFollow(row), row)
    if (!values) return
    await updateFiction(fictionId, values, transaction)
    // A title that the user has given it stays, and undoing that edit restores this one
    if (values.title && row.bookUuid)
      await updateRows(transaction, 'book', { uuid: row.bookUuid }, { title: values.title })
  })

export const listRoyalRoadFollows = async (): Promise<RoyalRoadFollow[]> =>
  (await db.selectFrom('royalRoadFiction').selectAll().orderBy('title').execute()).map(toFollow)

export async function getRoyalRoadFollow(fictionId: string): Promise<RoyalRoadFollow | null> {
  const row = await selectFiction(fictionId)
  return row ? toFollow(row) : null
}

/** Identifies the story's book, also in a backup that is restored where the story is followed too. */
export const royalRoadContentKey = (fictionId: string): string => `royal-road:${fictionId}`

/** Follows a story. The chapters so far count as read and announced. Does nothing if it is followed already. */
export async function followRoyalRoadFiction(
  fictionId: string,
  { title, chapters }: RoyalRoadFeed,
  now = Date.now(),
): Promise<void> {
  const newest = newestPublishedAt(chapters)
  await db
    .insertInto('royalRoadFiction')
    .values({
      fictionId,
      title,
      chapters: JSON.stringify(chapters),
      readThroughAt: newest,
      notifiedThroughAt: newest,
      checkedAt: now,
      addedAt: now,
    })
    .onConflict((conflict) => conflict.doNothing())
    .execute()
}

/**
 * Finds the book of a story that was followed before. Unfollowing keeps it in the library. Those of earlier versions are
 * known only by the link in their description, which the user may have edited.
 */
export async function linkEarlierBook(fictionId: string): Promise<string | null> {
  const [link = ''] = sourceLinkParagraph(fictionUrl(fictionId), '').split('</a>')
  const book = await db
    .selectFrom('book')
    .select('uuid')
    .where('serverUuid', 'is', null)
    .where((where) =>
      where.or([
        where('localContentKey', '=', royalRoadContentKey(fictionId)),
        sql<boolean>`substr(description, 1, ${link.length}) = ${link}`,
      ]),
    )
    .where(sql<boolean>`not ${bookIsRoyalRoad()}`)
    .orderBy('localContentKey', (order) => order.desc().nullsLast())
    .executeTakeFirst()
  if (book) await setRoyalRoadBook(fictionId, book.uuid)
  return book?.uuid ?? null
}

/** Adds the chapters that an earlier book has. They count as read and announced. */
export const addEarlierChapters = (fictionId: string, earlier: readonly RoyalRoadChapter[]) =>
  changeFiction(fictionId, ({ chapters, readThroughAt }, { notifiedThroughAt }) => {
    const newest = newestPublishedAt(earlier)
    return {
      chapters: JSON.stringify(mergeChapters(earlier, chapters)),
      readThroughAt: Math.max(readThroughAt, newest),
      notifiedThroughAt: Math.max(notifiedThroughAt, newest),
    }
  })

export async function unfollowRoyalRoadFiction(fictionId: string): Promise<void> {
  await db.deleteFrom('royalRoadFiction').where('fictionId', '=', fictionId).execute()
}

/**
 * Returns the chapters to announce, and marks them as announced. The feed lists only recent chapters: when it has none of
 * the known ones, there can be others between, and the story's page must be read again.
 */
export async function recordRoyalRoadFeed(
  fictionId: string,
  feed: RoyalRoadFeed,
): Promise<RoyalRoadChapter[]> {
  let announce: RoyalRoadChapter[] = []
  await changeFiction(fictionId, (follow, { notifiedThroughAt }) => {
    const merged = mergeChapters(follow.chapters, feed.chapters)
    const chapters = JSON.stringify(merged)
    const changed = chapters !== JSON.stringify(follow.chapters) || feed.title !== follow.title
    const known = new Set(follow.chapters.map(({ id }) => id))
    const skipsChapters = feed.chapters.length > 0 && !feed.chapters.some(({ id }) => known.has(id))
    announce = chaptersToNotify(merged, notifiedThroughAt)
    return {
      checkedAt: Date.now(),
      checkError: null,
      ...(changed && { chapters, title: feed.title }),
      ...(skipsChapters && { tocLoadedAt: null }),
      ...(announce.length > 0 && { notifiedThroughAt: newestPublishedAt(announce) }),
    }
  })
  return announce
}

export const recordRoyalRoadCheckError = (fictionId: string, message: string) =>
  updateFiction(fictionId, { checkedAt: Date.now(), checkError: message })

export const markRoyalRoadChapterOpened = (fictionId: string, chapterId: string) =>
  changeFiction(fictionId, ({ openedChapterIds }) =>
    openedChapterIds.includes(chapterId)
      ? null
      : { openedChapterIds: JSON.stringify([...openedChapterIds, chapterId]) },
  )

export const markRoyalRoadFictionRead = (fictionId: string) =>
  changeFiction(fictionId, ({ chapters, readThroughAt }) => ({
    readThroughAt: Math.max(readThroughAt, newestPublishedAt(chapters)),
    openedChapterIds: '[]',
  }))

export const setRoyalRoadNotify = (fictionId: string, notify: boolean) =>
  updateFiction(fictionId, { notify: notify ? 1 : 0 })

export const recordRoyalRoadStory = (
  fictionId: string,
  story: { chapters: RoyalRoadChapter[]; author?: string | null; coverUrl?: string | null },
) =>
  changeFiction(fictionId, ({ chapters, author, coverUrl }) => ({
    chapters: JSON.stringify(mergeChapters(chapters, story.chapters)),
    tocLoadedAt: Date.now(),
    author: story.author || author,
    coverUrl: story.coverUrl || coverUrl,
  }))

export const setRoyalRoadBook = (fictionId: string, bookUuid: string) =>
  updateFiction(fictionId, { bookUuid })

export const getRoyalRoadFictionIdForBook = async (bookUuid: string): Promise<string | null> =>
  (await readRow('royalRoadFiction', { bookUuid }, 'fictionId'))?.fictionId ?? null
