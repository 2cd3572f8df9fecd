import { audiobookImported, bookImported, migrationsComplete } from '#app/store/actions.ts'
import { onAction } from '#app/store/listening.ts'
import { removeUnfinishedImports } from './unfinished-imports.ts'

export function startImportListeners(): void {
  onAction(bookImported, async ({ payload }, { dispatch }) => {
    const { importEbook } = await import('./import-ebook.ts')
    await importEbook(payload, dispatch)
  })
  onAction(audiobookImported, async ({ payload }, { dispatch }) => {
    const { importFolder } = await import('./import-together.ts')
    const { importAudiobook } = await import('./import-audiobook.ts')
    if (payload.mode === 'folder') await importFolder(dispatch, payload.forBook)
    else await importAudiobook(payload, dispatch)
  })
  onAction(migrationsComplete, async (_, { dispatch }) => {
    await removeUnfinishedImports()
    const { resumeImports } = await import('./import-together.ts')
    await resumeImports(dispatch)
  })
}
