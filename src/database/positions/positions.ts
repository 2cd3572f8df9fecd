import { sql } from 'kysely'
import type { Locator } from '#app/lib/publication/locator.ts'
import { copyLocatorAtFraction } from '#app/lib/publication/locator-fractions.ts'
import { randomUUID } from '#app/platform/random.ts'
import { insertIfParentsExist, logSkippedWrite, wroteRow } from '#app/database/guarded-writes.ts'
import { db } from '#app/database/handles.ts'
import { audiobook, ebook, readaloud } from '#app/database/books/book-details.ts'

/*
 * A book has one place, which moves with every page, and beside it the one where its reader last stayed. Times are
 * milliseconds since 1970.
 */

/** The place as it moves. */
export async function upsertBookPosition(
  bookUuid: string,
  locator: string,
  timestamp: number,
): Promise<void> {
  const row = { uuid: randomUUID(), bookUuid, locator, timestamp, settledAt: null }
  const written = await insertIfParentsExist(db, 'position', row, [{ table: 'book', uuid: bookUuid }])
    .onConflict((conflict) => conflict.column('bookUuid').doUpdateSet({ locator, timestamp }))
    .executeTakeFirstOrThrow()
  if (!wroteRow(written)) logSkippedWrite('upsertBookPosition', 'book')
}

/** Where the reader stays now, in every copy of the book. All of them, or none. */
export async function setEntryPosition(
  entries: readonly { bookUuid: string; locator: Locator }[],
  timestamp: number,
): Promise<void> {
  const rows = entries.map((entry) => ({ uuid: randomUUID(), ...entry }))
  const written =
    await sql`insert into position (uuid, book_uuid, locator, timestamp, settled_locator, settled_at)
    select entry.value ->> 'uuid', book.uuid, entry.value ->> 'locator', ${timestamp}, entry.value ->> 'locator', ${timestamp}
    from json_each(${JSON.stringify(rows)}) entry join book on book.uuid = entry.value ->> 'bookUuid'
    where true on conflict (book_uuid) do update set locator = excluded.locator, timestamp = excluded.timestamp,
      settled_locator = excluded.settled_locator, settled_at = excluded.settled_at`.execute(db)
  if (Number(written.numAffectedRows) < entries.length) logSkippedWrite('setEntryPosition', 'book')
}

/** Brings the book and all its linked copies to one fraction, each in its own reading order. Gives their uuids. */
export async function setEntryProgression(
  bookUuid: string,
  locator: Locator,
  timestamp: number,
): Promise<string[]> {
  const fraction = locator.locations?.totalProgression ?? 0
  const copies = await db
    .selectFrom('bookEntryMember')
    .innerJoin('book', 'book.uuid', 'bookEntryMember.memberUuid')
    .leftJoin('position', 'position.bookUuid', 'book.uuid')
    .select([
      'book.uuid',
      'position.locator',
      ebook(false).as('ebook'),
      audiobook(false).as('audiobook'),
      readaloud(false).as('readaloud'),
    ])
    .where('bookEntryMember.bookUuid', '=', bookUuid)
    .execute()
  const asGiven = { ...locator, locations: { ...locator.locations, totalProgression: fraction } }
  await setEntryPosition(
    copies.map((copy) => ({
      bookUuid: copy.uuid,
      locator: copyLocatorAtFraction(copy, copy.locator, fraction) ?? asGiven,
    })),
    timestamp,
  )
  return [...new Set([bookUuid, ...copies.map(({ uuid }) => uuid)])]
}

type Placed = { position: { timestamp: number } | null }
/** A place that was only just written is newer than what a slow read brings. */
export const keepNewerPosition = <Book extends Placed>(cached: Book, fresh: Book): Book =>
  cached.position && fresh.position && cached.position.timestamp > fresh.position.timestamp
    ? { ...fresh, position: cached.position }
    : fresh
