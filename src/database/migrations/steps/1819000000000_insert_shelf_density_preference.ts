import { readPreference, writePreference } from '#app/database/migrations/preference-rows.ts'
import type { Handle } from '#app/database/migrations/statements.ts'
import { isRecord } from '#app/lib/json/is-record.ts'
import { listOf, recordOf } from '#app/lib/json/loose-json.ts'

/** An existing library keeps its density; new ones start with the new default. */
export async function up(db: Handle) {
  const home = recordOf(await readPreference(db, 'home'))
  const inUse =
    (home.lastHomeOpenedAt ?? null) !== null ||
    listOf(home.shelfOrder).length > 0 ||
    listOf(home.hiddenSystemShelves).length > 0 ||
    (await db.selectFrom('book').select('uuid').limit(1).executeTakeFirst()) !== undefined
  if (inUse) await writePreference(db, 'home', { ...home, density: 'spacious' })
}

export async function down(db: Handle) {
  const home = await readPreference(db, 'home')
  if (!isRecord(home)) return
  const { density: _, ...others } = home
  await writePreference(db, 'home', others)
}
