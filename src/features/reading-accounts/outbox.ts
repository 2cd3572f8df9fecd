import { uniqBy } from 'es-toolkit/array'
import { sql } from 'kysely'
import { returningBooks } from '#app/database/books/former-books.ts'
import { getBookKeyFields } from '#app/database/books/lookups.ts'
import { decodeHtmlEntities } from '#app/database/books/text.ts'
import { db } from '#app/database/handles.ts'
import { decodeJsonObject } from '#app/database/json-columns.ts'
import { entryDisplayTitle, entryUuid } from '#app/database/links/entry-name.ts'
import type { TableRow } from '#app/database/schema.ts'
import { randomUUID } from '#app/platform/random.ts'
import { addText } from '#app/services/hardcover/rules.ts'
import { HARDCOVER } from './queries.ts'

/*
 * The queue of changes to send: at most one row per account, book and kind, with the latest value. Only the changes of
 * the account in use are read and written here. Those of another one wait until it is linked again.
 */

/** "remove" exists only in rows from earlier versions. */
type OutboxKind = 'state' | 'progress' | 'revert' | 'rating' | 'review' | 'note' | 'remove'
export type ProviderOutboxRow = TableRow<'providerOutbox'>
/** Identifies a version of a row. Once a newer change has replaced it, operations on the old version do nothing. */
type RowVersion = Pick<ProviderOutboxRow, 'uuid' | 'updatedAt'>

/** What the user entered, which the app can't find out again. */
const WRITTEN: string[] = ['rating', 'review', 'note'] satisfies OutboxKind[]
export const isWritten = (kind: string): boolean => WRITTEN.includes(kind)

export const NEEDS_MATCH = 'needs-match'
export const NOT_TRACKED = 'not-tracked'
const BOOK_GONE = 'book-gone'
/** Kept so that the book's page can say it, and "Sync Now" can try it again. */
const REFUSED = 'refused'
export const OUTBOX_BATCH_SIZE = 20

const accountInUse = sql<string>`coalesce((select provider_user_id from reading_account
  order by state = 'linked' desc, linked_at limit 1), '')`
const selectRows = () => db.selectFrom('providerOutbox').where('account', '=', accountInUse)
const updateRows = () => db.updateTable('providerOutbox').where('account', '=', accountInUse)
const deleteRows = () => db.deleteFrom('providerOutbox').where('account', '=', accountInUse)
const updateVersion = ({ uuid, updatedAt }: RowVersion) =>
  db.updateTable('providerOutbox').where('uuid', '=', uuid).where('updatedAt', '=', updatedAt)

export type OutboxChange = {
  kind: OutboxKind
  payload: object
  /** The kinds of waiting changes that this one replaces. */
  supersedes?: OutboxKind[]
}

type OutboxTarget = {
  bookKey: string
  bookUuid: string
  /** The keys of the book's linked copies, whose waiting changes are replaced as well. */
  copies?: readonly string[]
}

/** A review or a note comes below the one that still waits, for whichever copy. */
async function withWaitingTexts(bookKeys: readonly string[], changes: readonly OutboxChange[]) {
  if (!changes.some(({ kind }) => kind === 'review' || kind === 'note')) return changes
  const waiting = await selectRows()
    .select(['kind', 'payload'])
    .where('bookKey', 'in', bookKeys)
    .orderBy('updatedAt')
    .execute()
  return changes.map((change) => {
    const texts = [...waiting.filter(({ kind }) => kind === change.kind), change].map(
      ({ payload }) => decodeJsonObject(payload) ?? {},
    )
    if (change.kind !== 'review' && change.kind !== 'note') return change
    return {
      ...change,
      payload: {
        text: texts.reduce((earlier, { text }) => addText(earlier, String(text)), ''),
        hasSpoilers: texts.some(({ hasSpoilers }) => hasSpoilers === true),
      },
    }
  })
}

/** Queues all of the changes or none, then deletes the rows that they replace. They are sent in the given order. */
export async function enqueueOutbox(
  { bookKey, bookUuid, copies = [] }: OutboxTarget,
  changes: readonly OutboxChange[],
): Promise<void> {
  const texts = await withWaitingTexts([bookKey, ...copies], changes)
  const now = Date.now()
  const fresh = { bookUuid, attempts: 0, nextAttemptAt: now, blocked: null, lastError: null }
  await db
    .insertInto('providerOutbox')
    .values(
      texts.map(({ kind, payload }, order) => ({
        ...fresh,
        uuid: randomUUID(),
        provider: HARDCOVER,
        account: accountInUse,
        bookKey,
        kind,
        payload: JSON.stringify(payload),
        createdAt: now,
        updatedAt: now + order,
      })),
    )
    .onConflict((conflict) =>
      conflict.columns(['provider', 'account', 'bookKey', 'kind']).doUpdateSet({
        ...fresh,
        payload: sql`excluded.payload`,
        // The time identifies the version, so it must increase even within one millisecond
        updatedAt: sql`max(updated_at + 1, excluded.updated_at)`,
      }),
    )
    .execute()
  const superseded = changes.flatMap(({ supersedes = [] }) => supersedes)
  if (superseded.length)
    await deleteRows().where('bookKey', '=', bookKey).where('kind', 'in', superseded).execute()
  const others = copies.filter((key) => key !== bookKey)
  const replaced = [...superseded, ...changes.map(({ kind }) => kind)]
  if (others.length) await deleteRows().where('bookKey', 'in', others).where('kind', 'in', replaced).execute()
}

export const listDueOutbox = (now: number): Promise<ProviderOutboxRow[]> =>
  selectRows()
    .selectAll()
    .where('blocked', 'is', null)
    .where('nextAttemptAt', '<=', now)
    .orderBy('updatedAt')
    .limit(OUTBOX_BATCH_SIZE)
    .execute()

export const isOutboxRowCurrent = async ({ uuid, updatedAt }: RowVersion): Promise<boolean> =>
  !!(await selectRows()
    .select('uuid')
    .where('uuid', '=', uuid)
    .where('updatedAt', '=', updatedAt)
    .executeTakeFirst())

export async function deleteOutboxRow({ uuid, updatedAt }: RowVersion): Promise<void> {
  await db.deleteFrom('providerOutbox').where('uuid', '=', uuid).where('updatedAt', '=', updatedAt).execute()
}

/** `refused` counts as an attempt. That the provider couldn't be asked doesn't. */
export async function deferOutboxRow(
  row: RowVersion,
  { nextAttemptAt, lastError, refused }: { nextAttemptAt: number; lastError: string; refused: boolean },
): Promise<void> {
  await updateVersion(row)
    .set({ attempts: sql`attempts + ${Number(refused)}`, nextAttemptAt, lastError, updatedAt: Date.now() })
    .execute()
}

/** Stops trying to send a change that the provider refuses again and again. */
export async function refuseOutboxRow(row: RowVersion, lastError: string): Promise<void> {
  await updateVersion(row).set({ blocked: REFUSED, lastError, updatedAt: Date.now() }).execute()
}

/** Lets the row wait until its book has been matched, or is in the library again. */
export async function blockOutboxRow(row: ProviderOutboxRow): Promise<void> {
  const isPresent = await getBookKeyFields(row.bookUuid)
  await updateVersion(row)
    .set({ blocked: isPresent ? NEEDS_MATCH : BOOK_GONE, updatedAt: Date.now() })
    .execute()
}

type Hold = typeof NEEDS_MATCH | typeof NOT_TRACKED
/** Another person's copy on the same server has the same key, but its own changes. */
const copiesOf = (bookUuid: string) =>
  db.selectFrom('bookEntryMember').select('memberUuid').where('bookUuid', '=', bookUuid)

/** Releases a book's rows in their order, because a rating must not be sent before the status that preceded it. */
export async function releaseHeldChanges(bookUuid: string, reason: Hold): Promise<boolean> {
  const { numUpdatedRows } = await updateRows()
    .set({ blocked: null, nextAttemptAt: Date.now() })
    .where('bookUuid', 'in', copiesOf(bookUuid))
    .where('blocked', '=', reason)
    .executeTakeFirst()
  return numUpdatedRows > 0
}

/** Makes every deferred or refused row due now, or those with these keys. */
export async function releaseBackoff(bookKeys?: readonly string[]): Promise<void> {
  const now = Date.now()
  await updateRows()
    .set({ nextAttemptAt: now, blocked: null })
    .$if(bookKeys !== undefined, (query) => query.where('bookKey', 'in', bookKeys!))
    .where((is) =>
      is.or([
        is('blocked', '=', REFUSED),
        is.and([is('blocked', 'is', null), is('nextAttemptAt', '>', now)]),
      ]),
    )
    .execute()
}

/** Returns the books with changes that wait for a match, the most recently changed first. Linked copies are one book. */
async function listBlockedBooks() {
  const rows = await selectRows()
    .leftJoin('book', 'book.uuid', 'providerOutbox.bookUuid')
    .select([
      sql<string>`coalesce(${entryUuid()}, provider_outbox.book_uuid)`.as('uuid'),
      'book.uuid as present',
      entryDisplayTitle().as('title'),
    ])
    .where('blocked', 'in', [NEEDS_MATCH, BOOK_GONE])
    .orderBy('providerOutbox.updatedAt', 'desc')
    .execute()
  return uniqBy(rows, ({ uuid }) => uuid)
}
export const listBlockedOutboxBookUuids = async (): Promise<string[]> =>
  (await listBlockedBooks()).map(({ uuid }) => uuid)

/** The changes of a book that has left, which nobody can match, wait for its return without a word. */
export async function countPendingOutbox() {
  const [{ waiting }, blocked] = await Promise.all([
    selectRows()
      .select(({ fn }) => fn.countAll<number>().as('waiting'))
      .where('blocked', 'is', null)
      .executeTakeFirstOrThrow(),
    listBlockedBooks(),
  ])
  const needsMatchTitles = blocked
    .filter(({ present }) => present !== null)
    .map(({ title }) => decodeHtmlEntities(title) || 'A book')
  return { waiting, needsMatch: needsMatchTitles.length, needsMatchTitles }
}

export async function countOutboxForBook(bookUuid: string) {
  const rows = await selectRows().select('blocked').where('bookUuid', 'in', copiesOf(bookUuid)).execute()
  const waiting = rows.filter(({ blocked }) => blocked === null).length
  const refused = rows.filter(({ blocked }) => blocked === REFUSED).length
  return { waiting, refused, blocked: rows.length - waiting - refused }
}

/** Deletes a book's waiting changes, except what the user wrote: that waits for `reason` to end. */
export async function withdrawChanges(bookUuid: string, reason: Hold): Promise<void> {
  await deleteRows().where('bookUuid', 'in', copiesOf(bookUuid)).where('kind', 'not in', WRITTEN).execute()
  await updateRows()
    .set({ blocked: reason, updatedAt: sql`updated_at + 1` })
    .where('bookUuid', 'in', copiesOf(bookUuid))
    .execute()
}

/** Deletes a status that waits to be sent. Returns whether there was one. */
export async function withdrawState(bookKeys: readonly string[], ...statusIds: number[]): Promise<boolean> {
  const { numDeletedRows } = await deleteRows()
    .where('bookKey', 'in', bookKeys)
    .where('kind', '=', 'state')
    .where(sql<number>`payload ->> 'statusId'`, 'in', statusIds)
    .executeTakeFirst()
  return numDeletedRows > 0n
}

/** Gives the account in use the changes that belong to none. */
export async function adoptOutboxRows(): Promise<void> {
  await sql`update or ignore provider_outbox set account = ${accountInUse} where account = ''`.execute(db)
  // The account has later changes of the same kind
  await sql`delete from provider_outbox where account = '' and ${accountInUse} <> ''`.execute(db)
}

/**
 * Releases the changes of books that have returned, and deletes those that nothing waits for: of books that the user has
 * deleted, of podcasts, and of a kind from earlier versions.
 */
export async function tidyOutbox(): Promise<void> {
  // Earlier versions queued notes as reviews
  await sql`update or ignore provider_outbox set kind = 'note'
    where kind = 'review' and payload ->> 'asReview' = 0`.execute(db)
  const present = db.selectFrom('book').select('uuid')
  await db
    .updateTable('providerOutbox')
    .set({ blocked: null })
    .where('blocked', '=', BOOK_GONE)
    .where('bookUuid', 'in', present)
    .execute()
  await db
    .deleteFrom('providerOutbox')
    .where((is) =>
      is.or([
        is('kind', '=', 'remove'),
        is('bookUuid', 'in', db.selectFrom('podcast').select('bookUuid')),
        is.and([
          is('blocked', 'is not', null),
          is('bookUuid', 'not in', present),
          is('bookUuid', 'not in', returningBooks()),
        ]),
      ]),
    )
    .execute()
}
