import { DEFAULT_TAB_ORDER, hiddenTabsFromLegacy } from '#app/core/preferences/tab-model.ts'
import { hasPreference, readPreference, writePreference } from '#app/database/migrations/preference-rows.ts'
import type { Handle } from '#app/database/migrations/statements.ts'
import { listOf, recordOf } from '#app/lib/json/loose-json.ts'

/** Uses the current tabs, because the current app reads the preference. */
export async function up(db: Handle) {
  const hidden = hiddenTabsFromLegacy(recordOf(await readPreference(db, 'tabs')))
  await writePreference(db, 'tabs', { order: DEFAULT_TAB_ORDER, hidden, headerRightAction: 'downloads' })
}

export async function down(db: Handle) {
  if (!(await hasPreference(db, 'tabs'))) return
  const { hidden } = recordOf(await readPreference(db, 'tabs'))
  await writePreference(db, 'tabs', { showStats: !listOf(hidden).includes('stats') })
}
