import { beforeAll, expect, test } from 'vitest'
import { serversEndpoints } from '#app/features/sources/server-endpoints.ts'
import { store } from '#app/startup/store.ts'
import { openLibrary } from '../../../test/library.ts'
import { addServer } from '../../../test/small-library.ts'
import { setSourceFilter } from './slice.ts'

beforeAll(openLibrary)

test('the library shows all books again when the server that it is filtered by is removed', async () => {
  const { listServers, deleteServer } = serversEndpoints.endpoints
  for (const uuid of ['home', 'away']) await addServer(uuid, 'opds_manual')
  const servers = store.dispatch(listServers.initiate())
  await servers
  store.dispatch(setSourceFilter('home'))
  await store.dispatch(deleteServer.initiate({ uuid: 'away' })).unwrap()
  await servers.refetch()
  expect(store.getState().library.sourceFilter).toBe('home')
  await store.dispatch(deleteServer.initiate({ uuid: 'home' })).unwrap()
  await expect.poll(() => store.getState().library.sourceFilter).toBeNull()
  servers.unsubscribe()
})
