import { chunk } from 'es-toolkit/array'
import { omit } from 'es-toolkit/object'
import { type Kysely, type Selectable, sql } from 'kysely'
import {
  insertIfParentsExist,
  logSkippedWrite,
  parentExists,
  wroteRow,
} from '#app/database/guarded-writes.ts'
import { db } from '#app/database/handles.ts'
import { insertRows } from '#app/database/insert-rows.ts'
import { entryMemberUuidsOf } from '#app/database/links/entry-members.ts'
import { readRow } from '#app/database/read-row.ts'
import type { BookFormat, Database } from '#app/database/schema.ts'
import { containsFolded } from '#app/database/sort-key.ts'
import { valueList } from '#app/database/value-list.ts'
import type { IndexedEntity } from '#app/features/deep-view/indexing/entity-names.ts'
import type { TranscriptStatus } from '#app/features/transcripts/queries.ts'
import type { AudiobookManifest, PublicationManifest } from '#app/lib/publication/manifests.ts'
import { randomUUID } from '#app/platform/random.ts'

export type DeepViewStatusRow = Selectable<Database['deepViewIndex']>
type DeepViewIndexStatus = DeepViewStatusRow['status']
export type DeepViewSource = DeepViewStatusRow['source']
export type EntityRecord = Selectable<Database['entity']>
export type OccurrenceRecord = Selectable<Database['entityOccurrence']>
export type EntityQuery = { bookUuid: string; search?: string; sort?: 'frequency' | 'alpha' }

/** What a copy of a book can be indexed from, and the index that it has. */
export type DeepViewCandidate = {
  bookUuid: string
  ebook: boolean
  readaloud: boolean
  audiobook: boolean
  transcript: TranscriptStatus | null
  status: DeepViewIndexStatus | null
  engineVersion: number | null
  source: DeepViewSource | null
}

type StatusPatch = Partial<Omit<DeepViewStatusRow, 'bookUuid' | 'createdAt' | 'updatedAt'>>

const ROWS_PER_INSERT = 100
const CANDIDATES_PER_QUERY = 400

export const getDeepViewStatus = async (bookUuid: string): Promise<DeepViewStatusRow | null> =>
  (await db.selectFrom('deepViewIndex').selectAll().where('bookUuid', '=', bookUuid).executeTakeFirst()) ??
  null

export async function upsertDeepViewStatus(bookUuid: string, patch: StatusPatch, handle = db): Promise<void> {
  const result = await insertIfParentsExist(handle, 'deepViewIndex', { bookUuid, ...patch }, [
    { table: 'book', uuid: bookUuid },
  ])
    .onConflict((conflict) => conflict.column('bookUuid').doUpdateSet(patch))
    .executeTakeFirst()
  if (!wroteRow(result)) logSkippedWrite('upsertDeepViewStatus', 'book')
}

/** Offers to index the book again, as its text or recording is another one now. */
export async function outdateIndex(bookUuid: string, source: DeepViewSource): Promise<void> {
  await db
    .updateTable('deepViewIndex')
    .set({ engineVersion: 0 })
    .where('bookUuid', '=', bookUuid)
    .where('source', '=', source)
    .where('engineVersion', '>', 0)
    .execute()
}

/** Restores a row that was read before a run. Null means that there was none. */
export async function restoreDeepViewStatus(
  bookUuid: string,
  saved: DeepViewStatusRow | null,
): Promise<void> {
  if (!saved) {
    await db.deleteFrom('deepViewIndex').where('bookUuid', '=', bookUuid).execute()
    return
  }
  await upsertDeepViewStatus(bookUuid, omit(saved, ['bookUuid', 'createdAt', 'updatedAt']))
}

/** Returns whether the book or a linked copy has a finished index from text, of any engine version. */
export async function entryHasTextIndex(bookUuid: string, handle = db): Promise<boolean> {
  const found = await handle
    .selectFrom('deepViewIndex')
    .select('bookUuid')
    .where('bookUuid', 'in', valueList(await entryMemberUuidsOf(bookUuid, handle)))
    // That of a copy which left its server waits for its return
    .where('bookUuid', 'in', handle.selectFrom('book').select('uuid'))
    .where('status', '=', 'READY')
    .where('source', '=', 'text')
    .executeTakeFirst()
  return !!found
}

async function deleteAudioIndexesOfOtherCopies(handle: Kysely<Database>, bookUuid: string): Promise<void> {
  const audioIndexed = handle
    .selectFrom('deepViewIndex')
    .select('bookUuid')
    .where('bookUuid', 'in', valueList(await entryMemberUuidsOf(bookUuid, handle)))
    .where('bookUuid', '!=', bookUuid)
    .where('source', '=', 'audio')
  await handle.deleteFrom('entity').where('bookUuid', 'in', audioIndexed).execute()
  await handle.deleteFrom('deepViewIndex').where('bookUuid', 'in', audioIndexed).execute()
}

async function insertEntities(
  handle: Kysely<Database>,
  bookUuid: string,
  entities: readonly IndexedEntity[],
  source: DeepViewSource,
): Promise<void> {
  const keyed = entities.map((entity) => ({ ...entity, uuid: randomUUID() }))
  for (const batch of chunk(keyed, ROWS_PER_INSERT))
    await insertRows(
      handle,
      'entity',
      batch.map(({ occurrences: _occurrences, firstLocator, ...entity }) => ({
        ...entity,
        bookUuid,
        source,
        firstLocator: JSON.stringify(firstLocator),
      })),
    )
  const mentions = keyed.flatMap(({ uuid, occurrences }) =>
    occurrences.map((occurrence) => ({ entityUuid: uuid, occurrence })),
  )
  for (const batch of chunk(mentions, ROWS_PER_INSERT))
    await insertRows(
      handle,
      'entityOccurrence',
      batch.map(({ entityUuid, occurrence: { chapterIndex, locator, surface } }) => ({
        uuid: randomUUID(),
        entityUuid,
        bookUuid,
        chapterIndex,
        locator: JSON.stringify(locator),
        surface,
      })),
    )
}

/**
 * Replaces the book's index and marks it ready, in one transaction. Returns false and writes nothing when the book is
 * gone, or when an index from audio would displace the entry's index from text.
 */
export const replaceBookEntities = (
  bookUuid: string,
  entities: readonly IndexedEntity[],
  {
    chaptersTotal,
    engineVersion,
    source = 'text',
  }: { chaptersTotal: number; engineVersion: number; source?: DeepViewSource },
): Promise<boolean> =>
  db.transaction().execute(async (transaction) => {
    if (!(await parentExists(transaction, { table: 'book', uuid: bookUuid }))) {
      logSkippedWrite('replaceBookEntities', 'book')
      return false
    }
    if (source === 'text') await deleteAudioIndexesOfOtherCopies(transaction, bookUuid)
    else if (await entryHasTextIndex(bookUuid, transaction)) return false
    // Occurrences are deleted with their entity
    await transaction.deleteFrom('entity').where('bookUuid', '=', bookUuid).execute()
    await insertEntities(transaction, bookUuid, entities, source)
    await upsertDeepViewStatus(
      bookUuid,
      { status: 'READY', progress: 1, chaptersDone: chaptersTotal, chaptersTotal, engineVersion, source },
      transaction,
    )
    return true
  })

export const queryEntities = ({ bookUuid, search = '', sort }: EntityQuery): Promise<EntityRecord[]> =>
  db
    .selectFrom('entity')
    .selectAll()
    .where('bookUuid', '=', bookUuid)
    .where(containsFolded(sql`canonical`, search.trim()))
    .$if(sort !== 'alpha', (query) => query.orderBy('count', 'desc'))
    .orderBy('canonical')
    .execute()

/** Returns the mentions in reading order. */
export const getEntityOccurrences = (entityUuid: string): Promise<OccurrenceRecord[]> =>
  db
    .selectFrom('entityOccurrence')
    .selectAll()
    .where('entityUuid', '=', entityUuid)
    .orderBy('chapterIndex')
    .orderBy(sql`rowid`)
    .execute()

async function storedTextManifest(bookUuid: string, format: BookFormat): Promise<PublicationManifest | null> {
  const query =
    format === 'ebook'
      ? db.selectFrom('ebook').select('manifest').where('bookUuid', '=', bookUuid)
      : db.selectFrom('readaloud').select('epubManifest as manifest').where('bookUuid', '=', bookUuid)
  return (await query.executeTakeFirst())?.manifest ?? null
}

/** Returns null unless the manifest has chapters. */
export async function getTextManifest(
  bookUuid: string,
  format: BookFormat,
): Promise<PublicationManifest | null> {
  const manifest = await storedTextManifest(bookUuid, format)
  return manifest?.readingOrder?.length ? manifest : null
}

/** Returns the manifest of the ebook, or else of the readaloud, whether or not they are downloaded. */
export const getBookManifest = async (bookUuid: string): Promise<PublicationManifest | null> =>
  (await getTextManifest(bookUuid, 'ebook')) ?? storedTextManifest(bookUuid, 'readaloud')

export async function getDownloadedAudiobookManifest(bookUuid: string): Promise<AudiobookManifest | null> {
  const row = await readRow('audiobook', { bookUuid, downloadStatus: 'DOWNLOADED' }, 'manifest')
  return row?.manifest?.readingOrder?.length ? row.manifest : null
}

const isDownloadedWithItems = (table: BookFormat, manifestColumn: string) => {
  const manifest = sql.ref(`${table}.${manifestColumn}`)
  return sql<number | null>`${sql.ref(`${table}.downloadStatus`)} = 'DOWNLOADED'
    and iif(json_valid(${manifest}), json_array_length(${manifest}, '$.readingOrder'), 0) > 0`
}

export async function listDeepViewCandidates(bookUuids: readonly string[]): Promise<DeepViewCandidate[]> {
  const candidates: DeepViewCandidate[] = []
  for (const batch of chunk(bookUuids, CANDIDATES_PER_QUERY)) {
    const rows = await db
      .selectFrom('book')
      .leftJoin('ebook', 'ebook.bookUuid', 'book.uuid')
      .leftJoin('readaloud', 'readaloud.bookUuid', 'book.uuid')
      .leftJoin('audiobook', 'audiobook.bookUuid', 'book.uuid')
      .leftJoin('podcast', 'podcast.bookUuid', 'book.uuid')
      .leftJoin('audiobookTranscript', 'audiobookTranscript.bookUuid', 'book.uuid')
      .leftJoin('deepViewIndex', 'deepViewIndex.bookUuid', 'book.uuid')
      .select([
        'book.uuid as bookUuid',
        isDownloadedWithItems('ebook', 'manifest').as('ebook'),
        isDownloadedWithItems('readaloud', 'epubManifest').as('readaloud'),
        isDownloadedWithItems('audiobook', 'manifest').as('audiobook'),
        'podcast.bookUuid as podcastUuid',
        'audiobookTranscript.status as transcript',
        'deepViewIndex.status',
        'deepViewIndex.engineVersion',
        'deepViewIndex.source',
      ])
      .where('book.uuid', 'in', valueList(batch))
      .execute()
    for (const { podcastUuid, ...row } of rows)
      candidates.push({
        ...row,
        ebook: !!row.ebook,
        readaloud: !!row.readaloud,
        audiobook: !!row.audiobook && !podcastUuid,
        source: row.status && (row.source || 'text'),
      })
  }
  return candidates
}

/** Records that the book waits for its transcript. Returns whether an index from audio may be made. */
export async function markAudioIndexWanted(bookUuid: string): Promise<boolean> {
  const row = await getDeepViewStatus(bookUuid)
  if (row?.status === 'READY') return row.source === 'audio'
  if (await entryHasTextIndex(bookUuid)) return false
  await upsertDeepViewStatus(bookUuid, {
    status: 'NONE',
    progress: 0,
    chaptersDone: 0,
    chaptersTotal: 0,
    source: 'audio',
  })
  return true
}

/** Returns whether `markAudioIndexWanted` has marked the status row or candidate. */
export const hasAudioWantedMark = (row: Pick<DeepViewCandidate, 'status' | 'source'> | null): boolean =>
  row?.source === 'audio' && row.status === 'NONE'

/** Call this when its transcript is deleted, as none would follow: the user can ask again. */
export async function forgetWantedAudioIndex(bookUuid: string): Promise<void> {
  if (await isAudioIndexWanted(bookUuid)) await restoreDeepViewStatus(bookUuid, null)
}
export const isAudioIndexWanted = async (bookUuid: string): Promise<boolean> =>
  hasAudioWantedMark(await getDeepViewStatus(bookUuid))
