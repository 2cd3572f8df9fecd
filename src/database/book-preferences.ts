import { sql } from 'kysely'
import { logger } from '#app/core/logging/logger.ts'
import {
  type BookPreferences,
  rewritePageThemeOverride,
} from '#app/core/preferences/book-preference-groups.ts'
import { randomUUID } from '#app/platform/random.ts'
import { UNSEEN } from './connection/read-cache.ts'
import { insertIfParentsExist, wroteRow } from './guarded-writes.ts'
import { db } from './handles.ts'
import { entryMemberUuidsOf } from './links/entry-members.ts'
import { readStoredPreference, type StoredPreference } from './preferences.ts'

/**
 * Of all copies of the book the latest change counts; of changes in the same second, the book's own. The settings for a
 * reading account are joined: the app writes some of them by itself when a copy is opened, and that must not switch on
 * again what the user has switched off for another copy before the two were linked.
 */
export async function getBookPreferences(bookUuid: string): Promise<BookPreferences> {
  const members = await entryMemberUuidsOf(bookUuid)
  const rows: StoredPreference[] = await db
    .selectFrom('bookPreferences')
    .select(['name', 'value'])
    .where('bookUuid', 'in', members)
    .orderBy('updatedAt')
    .orderBy((eb) => eb('bookUuid', '=', bookUuid))
    .execute()
  const preferences: Record<string, unknown> = {}
  for (const [name, value] of rows.flatMap(readStoredPreference))
    preferences[name] = name === 'tracking' ? Object.assign({}, preferences[name], value) : value
  return preferences
}

/**
 * Stores the preference in every copy of the book, so that it stays when the user switches copies. Returns their uuids.
 * `isShown`: screens have it already.
 */
export async function updateBookPreference(
  bookUuid: string,
  name: string,
  given: unknown,
  { isShown = false } = {},
): Promise<string[]> {
  const members = await entryMemberUuidsOf(bookUuid)
  const value = JSON.stringify(given ?? null)
  await db.transaction().execute(async (transaction) => {
    for (const member of members) {
      const row = { uuid: randomUUID(), bookUuid: member, name, value }
      const written = await insertIfParentsExist(transaction, 'bookPreferences', row, [
        { table: 'book', uuid: member },
      ])
        .onConflict((conflict) => conflict.columns(['bookUuid', 'name']).doUpdateSet({ value }))
        .$if(isShown, (insert) => insert.modifyEnd(sql.raw(UNSEEN)))
        .executeTakeFirstOrThrow()
      if (!wroteRow(written))
        logger.warn(`[bookPreferences] skipped ${name} for ${member}: the book row is gone`)
    }
  })
  return members
}

export async function deleteBookPreferences(bookUuid: string, names: readonly string[]): Promise<void> {
  if (!names.length) return
  await db
    .deleteFrom('bookPreferences')
    .where('bookUuid', 'in', await entryMemberUuidsOf(bookUuid))
    .where('name', 'in', names)
    .execute()
}

/**
 * After a colour theme got a new name, or, with null, was deleted. Replaces the rows, because an update would make each the
 * latest change of its book.
 */
export const rewriteBookPageThemes = ({ from, to }: { from: string; to: string | null }): Promise<void> =>
  db.transaction().execute(async (transaction) => {
    const rows = await transaction
      .selectFrom('bookPreferences')
      .selectAll()
      .where('name', '=', 'voduro')
      .execute()
    for (const row of rows) {
      const [entry] = readStoredPreference(row)
      const value = rewritePageThemeOverride(entry?.[1] as BookPreferences['voduro'], from, to)
      if (value)
        await transaction
          .replaceInto('bookPreferences')
          .values({ ...row, value: JSON.stringify(value) })
          .execute()
    }
  })
