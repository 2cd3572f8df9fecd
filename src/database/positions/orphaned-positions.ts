import { omit } from 'es-toolkit/object'
import { db } from '#app/database/handles.ts'
import { bookKeyOf, bookKeySql } from '#app/database/links/book-keys.ts'
import { changePreference, getPreferences } from '#app/database/preferences.ts'
import { valueList } from '#app/database/value-list.ts'
import { announcePlaces } from './positions.ts'

/*
 * A server sync may delete a book that later comes back with a new uuid. Its position row is kept, and the preference
 * `orphanedPositionsByKey` stores the old uuid, so that the row can be moved to the new book.
 */

/** Call just before the books are deleted. */
export async function recordPositionOrphans(bookUuids: readonly string[]): Promise<void> {
  if (!bookUuids.length) return
  const books = await db
    .selectFrom('book')
    .innerJoin('position', 'position.bookUuid', 'book.uuid')
    .select(['book.uuid', 'book.serverBookUuid', 'book.opdsEntryId'])
    .where('book.uuid', 'in', valueList(bookUuids))
    .execute()
  const orphans = books.flatMap((book) => {
    const key = bookKeyOf(book)
    return key === null ? [] : [[key, book.uuid] as const]
  })
  if (orphans.length)
    await changePreference('orphanedPositionsByKey', (known) => ({
      ...known,
      ...Object.fromEntries(orphans),
    }))
}

type Move = { key: string; fromUuid: string; toUuid: string }
/** A key that no book carries yet is in neither list: it stays remembered. */
function planOrphanReattachment(
  orphans: Record<string, string>,
  books: readonly { uuid: string; bookKey: string | null }[],
  withPosition: ReadonlySet<string>,
): { reattach: Move[]; drop: string[] } {
  const bookByKey = new Map(books.toReversed().map(({ uuid, bookKey }) => [bookKey, uuid]))
  const reattach: Move[] = []
  const drop: string[] = []
  for (const [key, fromUuid] of Object.entries(orphans)) {
    const toUuid = bookByKey.get(key)
    if (toUuid === undefined) continue
    if (toUuid === fromUuid || withPosition.has(toUuid)) drop.push(key)
    else reattach.push({ key, fromUuid, toUuid })
  }
  return { reattach, drop }
}

/** Call after a sync. Returns the number of moves. */
export async function reattachOrphanedPositions(): Promise<number> {
  const orphans = (await getPreferences()).orphanedPositionsByKey
  const keys = Object.keys(orphans)
  if (!keys.length) return 0
  const books = await db
    .selectFrom('book')
    .leftJoin('position', 'position.bookUuid', 'book.uuid')
    .select(['book.uuid', 'book.serverBookUuid', 'book.opdsEntryId', 'position.uuid as positionUuid'])
    .where(bookKeySql, 'in', valueList(keys))
    .execute()
  const { reattach, drop } = planOrphanReattachment(
    orphans,
    books.map((book) => ({ uuid: book.uuid, bookKey: bookKeyOf(book) })),
    new Set(books.filter(({ positionUuid }) => positionUuid).map(({ uuid }) => uuid)),
  )
  const settled = [...drop, ...reattach.map(({ key }) => key)]
  if (settled.length)
    await changePreference(
      'orphanedPositionsByKey',
      (known) => omit(known, settled),
      async (transaction) => {
        for (const { fromUuid, toUuid } of reattach)
          await transaction
            .updateTable('position')
            .set({ bookUuid: toUuid })
            .where('bookUuid', '=', fromUuid)
            .execute()
      },
    )
  await announcePlaces(reattach.map(({ toUuid }) => toUuid))
  return reattach.length
}
