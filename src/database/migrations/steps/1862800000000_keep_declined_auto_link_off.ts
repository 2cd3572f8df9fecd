import { insertMissingPreferences, readPreference } from '#app/database/migrations/preference-rows.ts'
import type { Handle } from '#app/database/migrations/statements.ts'

/** Who was asked whether to combine versions, and never said yes, isn't overruled by a new default. */
export async function keepDeclinedAutoLinkOffUp(db: Handle) {
  if ((await readPreference(db, 'combineVersionsPrompted')) === true)
    await insertMissingPreferences(db, { autoLinkBooks: false })
}
export const keepDeclinedAutoLinkOffDown = async () => {}
