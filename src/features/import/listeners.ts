import { audiobookImported, bookImported, migrationsComplete } from '#app/store/actions.ts'
import { startAppListening } from '#app/store/listening.ts'
import { removeUnfinishedImports } from './unfinished-imports.ts'

export function startImportListeners(): void {
  startAppListening({
    actionCreator: bookImported,
    async effect({ payload }, { dispatch }) {
      const { importEbook } = await import('./import-ebook.ts')
      await importEbook(payload, dispatch)
    },
  })
  startAppListening({
    actionCreator: audiobookImported,
    async effect({ payload }, { dispatch }) {
      const { importFolder } = await import('./import-together.ts')
      const { importAudiobook } = await import('./import-audiobook.ts')
      if (payload.mode === 'folder') await importFolder(dispatch, payload.forBook)
      else await importAudiobook(payload, dispatch)
    },
  })
  startAppListening({
    actionCreator: migrationsComplete,
    async effect(_, { dispatch }) {
      await removeUnfinishedImports()
      const { resumeImports } = await import('./import-together.ts')
      await resumeImports(dispatch)
    },
  })
}
