import { deletePreferences, insertMissingPreferences } from '#app/database/migrations/preference-rows.ts'
import type { Handle } from '#app/database/migrations/statements.ts'

/** Keeps automatic linking on for users who have automatic links. */
export async function seedAutoLinkBooksUp(db: Handle) {
  const linked = await db
    .selectFrom('book_link')
    .select('uuid')
    .where('origin', '=', 'auto')
    .executeTakeFirst()
  if (linked) await insertMissingPreferences(db, { autoLinkBooks: true })
}
export const seedAutoLinkBooksDown = (db: Handle) => deletePreferences(db, 'autoLinkBooks')
