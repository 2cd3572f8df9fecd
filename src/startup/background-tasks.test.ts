import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { defaultPreferences, type GlobalPreferences } from '#app/core/preferences/default-preferences.ts'
import { db } from '#app/database/handles.ts'
import { insertRows } from '#app/database/insert-rows.ts'
import { updatePreference } from '#app/database/preferences.ts'
import type { ServerProvider } from '#app/database/schema.ts'
import { newBookCheck } from './new-book-check.ts'
import { bookDownloadEndpoints } from '#app/features/downloads/endpoints.ts'
import { startAppListening } from '#app/store/listening.ts'
import { openLibrary } from '../../test/library.ts'
import { addBooks } from '../../test/small-library.ts'
import { advanceDownloads, checkForNewBooks } from './background-tasks.ts'

let done: string[] = []
const note =
  (what: string) =>
  async (server = '') =>
    void done.push(what + server)

beforeAll(async () => {
  await openLibrary()
  const server = (uuid: string, provider: ServerProvider, enabled: 'true' | 'false' = 'true') => ({
    uuid,
    provider,
    enabled,
    name: uuid,
    baseUrl: 'http://server',
  })
  await insertRows(db, 'server', [
    server('off', 'plex_manual', 'false'),
    server('broken', 'audiobookshelf_manual'),
    server('posts', 'patreon_manual'),
    server('catalog', 'opds_manual'),
    server('plex', 'plex_manual'),
  ])
  newBookCheck.servers = {
    plex_manual: note('sync '),
    patreon_manual: note('sync '),
    audiobookshelf_manual: () => Promise.reject(new Error('out of reach')),
  }
  newBookCheck.gather = () => {
    done.push('gather')
    return note('post')
  }
})
beforeEach(() => void (done = []))
afterEach(() => void vi.unstubAllGlobals())

type Preferences = Partial<GlobalPreferences>
const prefer = async (preferences: Preferences) => {
  for (const [name, value] of Object.entries(preferences))
    await updatePreference(name as keyof GlobalPreferences, value as never)
}
const notifications = { anyNewBook: true } as GlobalPreferences['notifications']
const serials = { showPatreon: true, serialsCheckInterval: '1h' } as const

test.each<[why: string, Preferences, permission: string, expected: string[]]>([
  ['nobody wants to hear of new books', {}, 'granted', []],
  ['notifications are off', { notifications }, 'denied', []],
  ['wished for', { notifications }, 'granted', ['gather', 'sync posts', 'sync plex', 'post']],
  [
    'posts belong to the check of the serials',
    { notifications, ...serials },
    'granted',
    ['serials', 'gather', 'sync plex', 'post'],
  ],
  ['serials tell of themselves', serials, 'denied', ['serials']],
  ['serials are looked at only in the app', { ...serials, serialsCheckInterval: 'open' }, 'denied', []],
])('new books: %s', async (_, preferences, permission, expected) => {
  vi.stubGlobal('Notification', { permission })
  newBookCheck.serials = async () => {
    done.push('serials')
    throw new Error('out of reach')
  }
  await db.deleteFrom('preferences').execute()
  await prefer(preferences)
  await checkForNewBooks()
  expect(done).toEqual(expected)
})

test('a waiting download goes on, unless the network is one that the reader pays for', async () => {
  const { matchPending } = bookDownloadEndpoints.endpoints.downloadBook
  startAppListening({
    matcher: matchPending,
    effect: ({ meta }) => void done.push(JSON.stringify(meta.arg.originalArgs)),
  })
  await advanceDownloads()
  await addBooks({ waiting: { ebook: 'QUEUED' } })
  await prefer({ network: { ...defaultPreferences.network, wifiOnlyDownloads: true } })
  vi.stubGlobal('navigator', { onLine: true, connection: { type: 'cellular' } })
  await advanceDownloads()
  expect(done).toEqual([])
  vi.unstubAllGlobals()
  await advanceDownloads()
  const request = '{"bookUuid":"waiting","format":"ebook","silentPolicyBlock":true}'
  await expect.poll(() => done).toEqual([request])
})
