import { sql } from 'kysely'
import { NEW_EPISODE_WINDOW_MS } from '#app/database/books/serials.ts'
import { insertIfParentsExist, logSkippedWrite, wroteRow } from '#app/database/guarded-writes.ts'
import { db } from '#app/database/handles.ts'
import type { TableRow } from '#app/database/schema.ts'
import { type DownloadSourceState, getDownloadSources } from '#app/database/storage/download-sources.ts'
import { valueList } from '#app/database/value-list.ts'
import { type PodcastShowType, summarizeShow } from './episode-rules.ts'

export type PodcastShowFacts = {
  source: string
  title: string
  author: string | null
  description: string | null
  language: string | null
  feedUrl: string | null
  showType: PodcastShowType
  explicit: boolean
}
export type PodcastShowRecord = Omit<TableRow<'podcast'>, 'explicit' | 'updatedAt'> & { explicit: boolean }

/** Returns null for a book that isn't a podcast. */
export async function getPodcast(bookUuid: string): Promise<PodcastShowRecord | null> {
  const row = await db.selectFrom('podcast').selectAll().where('bookUuid', '=', bookUuid).executeTakeFirst()
  if (!row) return null
  const { updatedAt: _, explicit, ...show } = row
  return { ...show, explicit: explicit !== 0 }
}

export async function writePodcastShow(bookUuid: string, facts: PodcastShowFacts, at: number): Promise<void> {
  const { source, feedUrl, showType } = facts
  const changes = { source, feedUrl, showType, explicit: facts.explicit ? 1 : 0, updatedAt: at } as const
  const result = await insertIfParentsExist(db, 'podcast', { bookUuid, addedAt: at, ...changes }, [
    { table: 'book', uuid: bookUuid },
  ])
    .onConflict((conflict) => conflict.column('bookUuid').doUpdateSet(changes))
    .executeTakeFirst()
  if (!wroteRow(result)) logSkippedWrite('writePodcastShow', 'book')
}

/** The map contains every given book that is a show, even those without a stamp. */
export async function getPodcastStamps(bookUuids: readonly string[]): Promise<Map<string, string | null>> {
  const rows = await db
    .selectFrom('podcast')
    .select(['bookUuid', 'episodesStamp'])
    .where('bookUuid', 'in', valueList(bookUuids))
    .execute()
  return new Map(rows.map(({ bookUuid, episodesStamp }) => [bookUuid, episodesStamp]))
}

const showsWithBooks = () => db.selectFrom('podcast').leftJoin('book', 'book.uuid', 'podcast.bookUuid')

export async function countPodcastShows(serverUuid?: string): Promise<number> {
  const { count } = await showsWithBooks()
    .select(sql<number>`count(*)`.as('count'))
    .$if(!!serverUuid, (shows) => shows.where('book.serverUuid', '=', serverUuid!))
    .executeTakeFirstOrThrow()
  return count
}

export const getShowUuids = async (): Promise<Set<string>> =>
  new Set((await db.selectFrom('podcast').select('bookUuid').execute()).map(({ bookUuid }) => bookUuid))

export type PodcastShowSource = DownloadSourceState & { bookUuid: string }
export async function listPodcastShowSources(): Promise<PodcastShowSource[]> {
  const sources = await getDownloadSources([...(await getShowUuids())])
  return Array.from(sources, ([bookUuid, source]) => ({ bookUuid, ...source }))
}

/** Returns the shows of all servers with null. */
export async function listShowsDownloadingFromServer(serverUuid: string | null): Promise<string[]> {
  const rows = await showsWithBooks()
    .select('podcast.bookUuid')
    .where(sql<boolean>`(podcast.book_uuid in (select book_uuid from audiobook where download_status in ('QUEUED', 'DOWNLOADING'))
      or podcast.book_uuid in (select book_uuid from podcast_episode where download_status = 'WANTED'))`)
    .$if(serverUuid !== null, (query) => query.where('book.serverUuid', '=', serverUuid))
    .execute()
  return rows.map(({ bookUuid }) => bookUuid)
}

export async function listShowsWithNewEpisodes(now: number, limit: number): Promise<string[]> {
  const rows = await db
    .selectFrom('podcast')
    .select('bookUuid')
    .where('latestNewAt', '>', now - NEW_EPISODE_WINDOW_MS)
    .orderBy('latestNewAt', 'desc')
    .limit(limit)
    .execute()
  return rows.map(({ bookUuid }) => bookUuid)
}

/** From here on, `sort_index` numbers the episodes that the show's server has deleted. */
export const DELETED_SORT_INDEX = 1_000_000
/** Whether a server still has the episode. Otherwise its download is the last copy. */
export const canBeStreamed = sql<boolean>`(sort_index < ${sql.lit(DELETED_SORT_INDEX)}
  and exists (select 1 from book where uuid = book_uuid and server_uuid is not null))`
/**
 * What no server has any more can be played only if it was downloaded: all episodes of a show that is gone, or those that
 * its server has deleted. The others keep their progress, as they may come back.
 */
export const canBePlayed = sql<boolean>`(download_status = 'DOWNLOADED' or ${canBeStreamed})`

/** Returns how many downloads of these shows no server can provide again. */
export async function countLastCopies(bookUuids: readonly string[]): Promise<number> {
  const { count } = await db
    .selectFrom('podcastEpisode')
    .select(sql<number>`count(*)`.as('count'))
    .where('bookUuid', 'in', valueList(bookUuids))
    .where('downloadStatus', '=', 'DOWNLOADED')
    .where(sql<boolean>`not ${canBeStreamed}`)
    .executeTakeFirstOrThrow()
  return count
}

/** Updates the summary columns, so that shelves can show the podcast without reading its episodes. */
export async function refreshPodcastSummary(bookUuid: string, now: number): Promise<void> {
  const show = await getPodcast(bookUuid)
  if (!show) return
  const episodes = await db
    .selectFrom('podcastEpisode')
    .select(['positionSeconds', 'finishedAt', 'publishedAt', 'addedAt'])
    .where('bookUuid', '=', bookUuid)
    .where(canBePlayed)
    .execute()
  const { newCount: _, ...summary } = summarizeShow(episodes, show.addedAt, now)
  await db.updateTable('podcast').set(summary).where('bookUuid', '=', bookUuid).execute()
}
