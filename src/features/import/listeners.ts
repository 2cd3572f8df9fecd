import pLimit from 'p-limit'
import { audiobookImported, bookImported, type ImportSource, migrationsComplete } from '#app/store/actions.ts'
import { startAppListening } from '#app/store/listening.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { removeUnfinishedImports } from './unfinished-imports.ts'

export function startImportListeners(): void {
  // Dozens of dropped files queue up, so that none runs into the time limit for opening a book
  const batchQueue = pLimit(2)
  let unfinished = 0
  async function run(source: ImportSource | undefined, dispatch: AppDispatch, work: () => Promise<unknown>) {
    if (source !== 'batch') {
      await work()
      return
    }
    unfinished++
    await batchQueue(work).finally(() => unfinished--)
    if (!unfinished) (await import('./import-outcome.ts')).announceBatch(dispatch)
  }

  startAppListening({
    actionCreator: bookImported,
    async effect({ payload }, { dispatch }) {
      const { importEbook } = await import('./import-ebook.ts')
      await run(payload.source, dispatch, () => importEbook(payload, dispatch))
    },
  })
  startAppListening({
    actionCreator: audiobookImported,
    async effect({ payload }, { dispatch }) {
      const { importAudiobook } = await import('./import-audiobook.ts')
      await run(payload.mode === 'file' ? payload.source : undefined, dispatch, () =>
        importAudiobook(payload, dispatch),
      )
    },
  })
  startAppListening({ actionCreator: migrationsComplete, effect: removeUnfinishedImports })
}
