import { DEFAULT_TAB_ORDER, hiddenTabsFromLegacy } from '#app/core/preferences/tab-model.ts'
import { hasPreference, readPreference, writePreference } from '#app/database/migrations/preference-rows.ts'
import type { Handle } from '#app/database/migrations/statements.ts'

/** Uses the current tabs, because the current app reads the preference. */
export async function up(db: Handle) {
  const hidden = hiddenTabsFromLegacy(await readPreference(db, 'tabs'))
  await writePreference(db, 'tabs', { order: DEFAULT_TAB_ORDER, hidden, headerRightAction: 'downloads' })
}

export async function down(db: Handle) {
  if (!(await hasPreference(db, 'tabs'))) return
  const tabs = await readPreference(db, 'tabs')
  await writePreference(db, 'tabs', { showStats: !tabs?.hidden?.includes('stats') })
}
