import { delay } from 'es-toolkit/promise'
import type { Server } from '#app/database/servers/servers.ts'
import type { SyncOptions } from '#app/services/providers.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { currentReconcile } from './listeners.ts'
import { serverApi } from './server-api.ts'

/** Requests the server's books, and resolves when they are in the library. */
export async function syncStorytellerBooks(
  serverUuid: string,
  dispatch: AppDispatch,
  { reconcileWaitMs }: SyncOptions = {},
): Promise<void> {
  const reconciled = () =>
    reconcileWaitMs === undefined
      ? currentReconcile(serverUuid)
      : Promise.race([currentReconcile(serverUuid), delay(reconcileWaitMs)])
  // A list that arrives during an import is ignored
  await reconciled().catch(() => {})
  await dispatch(
    serverApi.endpoints.listBooks.initiate({ serverUuid }, { forceRefetch: true, subscribe: false }),
  ).unwrap()
  await reconciled()
}

export async function reindexStorytellerBooks({ uuid }: Server, dispatch: AppDispatch): Promise<void> {
  await currentReconcile(uuid).catch(() => {})
  await (await import('./reconcile.ts')).forgetLastBookList(uuid)
  await syncStorytellerBooks(uuid, dispatch)
}
