import { whenSettled } from '#app/core/idle.ts'
import { speaksStoryteller } from '#app/database/servers/provider-facts.ts'
import { getServers } from '#app/database/servers/servers.ts'
import { migrationsComplete, sourceSynced } from '#app/store/actions.ts'
import { startAppListening } from '#app/store/listening.ts'

export function startOpdsListeners(): void {
  // Indexing a large catalog takes longer than many users have the app open, and a sync doesn't always follow a start
  startAppListening({
    actionCreator: migrationsComplete,
    async effect(_action, { dispatch }) {
      await whenSettled()
      if (!(await getServers()).some(({ provider }) => provider === 'opds_manual')) return
      await (await import('./indexing/runs.ts')).resumeStalledOpdsIndexes(dispatch)
    },
  })
  // Storyteller's list of books is read whenever a screen opens, so this comes often enough
  startAppListening({
    actionCreator: sourceSynced,
    async effect({ payload }, { dispatch }) {
      if (!speaksStoryteller(payload.provider)) return
      const { enableIndexForUnsetOpdsCatalogs } = await import('./indexing/queries.ts')
      const { resumeStalledOpdsIndexes } = await import('./indexing/runs.ts')
      await enableIndexForUnsetOpdsCatalogs().catch(() => [])
      await resumeStalledOpdsIndexes(dispatch)
    },
  })
}
