import { delay } from 'es-toolkit/promise'
import { askServerWhereItIs } from '#app/features/sources/health/moved-server.ts'
import type { SyncOptions } from '#app/services/providers.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { currentReconcile } from './listeners.ts'
import { serverApi } from './server-api.ts'

/** Requests the server's books, and resolves when they are in the library. With `force`, also unchanged ones are stored. */
export async function syncStorytellerBooks(
  serverUuid: string,
  dispatch: AppDispatch,
  { reconcileWaitMs, force }: SyncOptions = {},
): Promise<void> {
  const reconciled = () =>
    reconcileWaitMs === undefined
      ? currentReconcile(serverUuid)
      : Promise.race([currentReconcile(serverUuid), delay(reconcileWaitMs)])
  // A list that arrives during an import is ignored
  await reconciled().catch(() => {})
  if (force) await (await import('./reconcile.ts')).forgetLastBookList(serverUuid)
  const { listBooks } = serverApi.endpoints
  const request = () =>
    dispatch(listBooks.initiate({ serverUuid }, { forceRefetch: true, subscribe: false })).unwrap()
  await askServerWhereItIs(serverUuid, request, dispatch)
  await reconciled()
}
