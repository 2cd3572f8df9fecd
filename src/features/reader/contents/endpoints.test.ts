import { beforeAll, expect, test, vi } from 'vitest'
import { db } from '#app/database/handles.ts'
import { secureStore } from '#app/platform/storage/secure-store.ts'
import { openLibrary } from '../../../../test/library.ts'
import { registerBookOrbit } from '#app/features/sources/bookorbit.ts'
import { store } from '#app/startup/store.ts'
import { annotationEndpoints } from './endpoints.ts'
import { serverCredentialEndpoints } from '#app/features/sources/server-credentials.ts'

const { createHighlight, deleteHighlight, getBookHighlights } = annotationEndpoints.endpoints
const { getServerAccessToken } = serverCredentialEndpoints.endpoints

const at = (totalProgression?: number, progression?: number) => ({
  href: 'a.html',
  type: 'text/html',
  locations: { totalProgression, progression },
})
const add = (highlightId: string, locator: ReturnType<typeof at>, bookUuid = 'book') =>
  store.dispatch(createHighlight.initiate({ bookUuid, highlightId, color: 'yellow', locator })).unwrap()
const highlights = async () => {
  const read = getBookHighlights.initiate({ bookUuid: 'book' }, { forceRefetch: true })
  return (await store.dispatch(read).unwrap()).map(({ uuid }) => uuid)
}

beforeAll(async () => {
  await openLibrary()
  await db.insertInto('book').values({ uuid: 'book', title: 'A book' }).execute()
})

test('highlights come as they stand in the book, those without a place first', async () => {
  await add('end', at(0.9))
  await add('later', at(0.5, 0.8))
  await add('earlier', at(0.5))
  await add('somewhere', at())
  await add('of no book', at(0.1), 'deleted meanwhile')
  expect(await highlights()).toEqual(['somewhere', 'earlier', 'later', 'end'])
})

test('a server hears of a deletion before the highlight goes, and its failure changes nothing', async () => {
  const queued: string[][] = []
  const syncHighlights = vi.fn().mockRejectedValue(new Error('offline'))
  registerBookOrbit({
    accessToken: () => Promise.reject(new Error('expired')),
    needsSignIn: (error) => (error as Error).message === 'expired',
    queueHighlight: async () => true,
    async queueChange() {
      queued.push(await highlights())
      return 'book'
    },
    syncHighlights,
    unplacedHighlights: async () => [],
  })
  await store.dispatch(deleteHighlight.initiate({ uuid: 'end' })).unwrap()
  expect(queued).toEqual([['somewhere', 'earlier', 'later', 'end']])
  expect(await highlights()).toEqual(['somewhere', 'earlier', 'later'])
  expect(syncHighlights).toHaveBeenCalledExactlyOnceWith('book')
})

test('a server whose sign-in has ended is marked, one that never had one isn’t', async () => {
  const server = (uuid: string, provider: 'bookorbit_manual' | 'storyteller_manual') =>
    db.insertInto('server').values({ uuid, provider, name: uuid, baseUrl: 'http://server' }).execute()
  await server('orbit', 'bookorbit_manual')
  await server('teller', 'storyteller_manual')
  await server('new', 'storyteller_manual')
  await secureStore.write('server.teller.token', 'secret')
  const tokenOf = (serverUuid: string) =>
    store.dispatch(getServerAccessToken.initiate({ serverUuid })).unwrap()
  expect(await Promise.all(['orbit', 'teller', 'new'].map(tokenOf))).toEqual([null, 'secret', null])
  expect(store.getState().library.serversNeedingReauth).toEqual(['orbit'])
})
