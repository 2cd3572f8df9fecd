import { whenSettled } from '#app/core/idle.ts'
import { speaksStoryteller } from '#app/database/servers/provider-facts.ts'
import { getServers } from '#app/database/servers/servers.ts'
import { migrationsComplete, sourceSynced } from '#app/store/actions.ts'
import { onAction } from '#app/store/listening.ts'
import type { AppDispatch } from '#app/store/types.ts'

/** Also begins with catalogs that have no index yet: the app may have been closed while they were added. */
async function resumeIndexes(dispatch: AppDispatch): Promise<void> {
  const { enableIndexForUnsetOpdsCatalogs } = await import('./indexing/queries.ts')
  const { resumeStalledOpdsIndexes } = await import('./indexing/runs.ts')
  await enableIndexForUnsetOpdsCatalogs().catch(() => [])
  await resumeStalledOpdsIndexes(dispatch)
}

export function startOpdsListeners(): void {
  // Indexing a large catalog takes longer than many users have the app open, and a sync doesn't always follow a start
  onAction(migrationsComplete, async (_action, { dispatch }) => {
    await whenSettled()
    if ((await getServers()).some(({ provider }) => provider === 'opds_manual')) await resumeIndexes(dispatch)
  })
  // Storyteller's list of books is read whenever a screen opens, so this comes often enough
  onAction(sourceSynced, async ({ payload }, { dispatch }) => {
    if (speaksStoryteller(payload.provider)) await resumeIndexes(dispatch)
  })
}
