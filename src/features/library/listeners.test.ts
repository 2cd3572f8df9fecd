import { beforeAll, expect, test } from 'vitest'
import { serversEndpoints } from '#app/features/sources/server-endpoints.ts'
import { store } from '#app/startup/store.ts'
import { openLibrary } from '../../../test/library.ts'
import { addBooks, addServer } from '../../../test/small-library.ts'
import { libraryReadEndpoints } from './index-endpoints.ts'
import { setSourceFilter } from './slice.ts'

beforeAll(openLibrary)

const { deleteServer, setServerEnabled } = serversEndpoints.endpoints

test.for([
  ['removed', (uuid: string) => store.dispatch(deleteServer.initiate({ uuid })).unwrap()],
  [
    'switched off',
    (uuid: string) => store.dispatch(setServerEnabled.initiate({ uuid, enabled: false })).unwrap(),
  ],
] as const)(
  'the library shows all books again when the server that it is filtered by is %s',
  async ([how, leave]) => {
    const [home, away] = [`home, ${how}`, `away, ${how}`]
    for (const uuid of [home, away]) {
      await addServer(uuid, 'opds_manual')
      await addBooks({ [`book at ${uuid}`]: { on: uuid, ebook: 'NONE' } })
    }
    const sources = store.dispatch(libraryReadEndpoints.endpoints.listLibraryServerUuids.initiate())
    await sources
    store.dispatch(setSourceFilter(home))
    await leave(away)
    await sources.refetch()
    expect(store.getState().library.sourceFilter).toBe(home)
    await leave(home)
    await expect.poll(() => store.getState().library.sourceFilter).toBeNull()
    sources.unsubscribe()
  },
)
