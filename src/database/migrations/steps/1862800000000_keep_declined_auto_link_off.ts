import { insertMissingPreferences, readPreference } from '#app/database/migrations/preference-rows.ts'
import type { Handle } from '#app/database/migrations/statements.ts'

/** Keeps automatic linking off for users who were asked and didn't agree, despite the new default. */
export async function keepDeclinedAutoLinkOffUp(db: Handle) {
  if ((await readPreference(db, 'combineVersionsPrompted')) === true)
    await insertMissingPreferences(db, { autoLinkBooks: false })
}
export const keepDeclinedAutoLinkOffDown = async () => {}
