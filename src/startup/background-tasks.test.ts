import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { defaultPreferences, type GlobalPreferences } from '#app/core/preferences/default-preferences.ts'
import { db } from '#app/database/handles.ts'
import { updatePreference } from '#app/database/preferences.ts'
import { updateRows } from '#app/database/update-rows.ts'
import { bookDownloadEndpoints } from '#app/features/downloads/endpoints.ts'
import { startAppListening } from '#app/store/listening.ts'
import { openLibrary } from '../../test/library.ts'
import { addSignedInServer } from '../../test/servers/add-server.ts'
import { createTokens } from '../../test/servers/base.ts'
import { startOpds } from '../../test/servers/opds.ts'
import { startStoryteller } from '../../test/servers/storyteller.ts'
import { addBooks } from '../../test/small-library.ts'
import { advanceDownloads, checkForNewBooks } from './background-tasks.ts'

let done: string[] = []
const [off, broken, working] = await Promise.all([startStoryteller(), startStoryteller(), startStoryteller()])

beforeAll(async () => {
  await openLibrary()
  for (const [title, peer] of Object.entries({ off, broken, working })) {
    peer.addBook({ title })
    await addSignedInServer(peer, {
      provider: 'storyteller_manual',
      enabled: peer === off ? 'false' : 'true',
    })
  }
  await broken.stop()
})
afterAll(() => Promise.all([off.stop(), working.stop()]))
beforeEach(() => void (done = []))
afterEach(() => void vi.unstubAllGlobals())

type Preferences = Partial<GlobalPreferences>
const prefer = async (preferences: Preferences) => {
  for (const [name, value] of Object.entries(preferences))
    await updatePreference(name as keyof GlobalPreferences, value as never)
}
const notifications = { anyNewBook: true } as GlobalPreferences['notifications']

test.each<[why: string, Preferences, permission: string, synced: string[]]>([
  ['nobody wants to hear of new books', {}, 'granted', []],
  ['notifications are off', { notifications }, 'denied', []],
  ['wished for, past servers that are off or down', { notifications }, 'granted', ['working']],
])('new books: %s', async (_, preferences, permission, synced) => {
  vi.stubGlobal('Notification', { permission })
  await db.deleteFrom('preferences').execute()
  await prefer(preferences)
  await checkForNewBooks()
  expect((await db.selectFrom('book').select('title').execute()).map(({ title }) => title)).toEqual(synced)
})

test('a catalog is not asked for new books', async () => {
  const catalog = await startOpds()
  onTestFinished(() => catalog.stop())
  await addSignedInServer({ url: `${catalog.url}/opds`, tokens: createTokens() }, { provider: 'opds_manual' })
  vi.stubGlobal('Notification', { permission: 'granted' })
  await prefer({ notifications })
  const asked = working.requests.length
  await checkForNewBooks()
  expect(working.requests.length).toBeGreaterThan(asked)
  expect(catalog.requests).toEqual([])
})

test('the next download starts when none is on its way, unless the reader pays for the network', async () => {
  const { matchPending } = bookDownloadEndpoints.endpoints.downloadBook
  startAppListening({
    matcher: matchPending,
    effect: ({ meta }) => void done.push(JSON.stringify(meta.arg.originalArgs)),
  })
  await advanceDownloads()
  await addBooks({ late: { ebook: 'QUEUED' }, waiting: { ebook: 'QUEUED' } })
  await updateRows(db, 'ebook', { bookUuid: 'late' }, { downloadQueuePosition: 5 })
  await prefer({ network: { ...defaultPreferences.network, wifiOnlyDownloads: true } })
  vi.stubGlobal('navigator', { onLine: true, connection: { type: 'cellular' } })
  await advanceDownloads()
  expect(done).toEqual([])
  vi.unstubAllGlobals()
  await addBooks({ running: { readaloud: 'DOWNLOADING' } })
  await advanceDownloads()
  expect(done).toEqual([])
  await db.deleteFrom('book').where('uuid', '=', 'running').execute()
  await advanceDownloads()
  const request = '{"bookUuid":"waiting","format":"ebook","silentPolicyBlock":true}'
  await expect.poll(() => done).toEqual([request])
})
