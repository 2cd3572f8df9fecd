import { afterAll, expect, test, vi } from 'vitest'
import { getBookDirUrl, setBookStorageDir } from '#app/core/files/storage-layout.ts'
import { db } from '#app/database/handles.ts'
import { getPreferences, updatePreferences } from '#app/database/preferences.ts'
import { getServers } from '#app/database/servers/servers.ts'
import { upsertReadingAccount } from '#app/features/reading-accounts/queries.ts'
import { readBasicCredentials, readServerToken } from '#app/features/sources/server-credentials.ts'
import { files } from '#app/platform/storage/files.ts'
import { dataDirectory } from '#app/platform/storage/folders.ts'
import { keyValues } from '#app/platform/storage/key-value.ts'
import { secureStore } from '#app/platform/storage/secure-store.ts'
import { store } from '#app/startup/store.ts'
import { openLibrary } from '../../../test/library.ts'
import { ABS_ACCOUNT, absFile, startAudiobookshelf } from '../../../test/servers/audiobookshelf.ts'
import { bookEntry, feedXml, startOpds, xml } from '../../../test/servers/opds.ts'
import { PLEX_MACHINE, plexTrack, startPlex } from '../../../test/servers/plex.ts'
import { startStoryteller } from '../../../test/servers/storyteller.ts'
import { addBooks, addServer } from '../../../test/small-library.ts'
import { probeSourcePayloads } from './probes/source-payloads.ts'
import { runDevReset } from './reset.ts'
import { parseDevSeedFile } from './seed-file.ts'
import { runDevSeed } from './seed.ts'

const { dispatch } = store
await openLibrary()
const peers = await Promise.all([startStoryteller(), startAudiobookshelf(), startOpds(['Salt']), startPlex()])
const [storyteller, abs, opds, plex] = peers
afterAll(() => Promise.all(peers.map((peer) => peer.stop())))

const seedFile = `${dataDirectory}dev-seed.json`
const serverOf = async (provider: string) => (await getServers()).find((row) => row.provider === provider)!
const column = async (table: 'book' | 'list' | 'status') =>
  (await db.selectFrom(table).select('uuid').execute()).map(({ uuid }) => uuid)

test.each([
  ['{', "the seed file isn't valid JSON"],
  ['[]', 'the seed file must be an object'],
  ['{"plex":"x"}', 'plex must be an object'],
  ['{"plex":{"accessToken":"t","machineIdentifier":"m","sectionKey":"1"}}', 'plex.baseUrl must be a string'],
  ['{"jellyfin":{"opdsUrl":" "}}', 'jellyfin.opdsUrl is empty'],
  ['{"kavita":{"opdsUrl":"ftp://x"}}', 'kavita.opdsUrl must start with http:// or https://'],
])('the seed file %s is refused', (text, fault) => {
  expect(() => parseDevSeedFile(text)).toThrow(fault)
})

test('an invalid seed file is deleted and removes nothing; without logins a seed only removes', async () => {
  await addServer('old', 'opds_manual')
  await files.writeText(seedFile, '[]')
  await expect(runDevSeed(dispatch, 'all')).rejects.toThrow('Seed file: the seed file must be an object')
  expect(await files.exists(seedFile)).toBe(false)
  expect(await getServers()).toHaveLength(1)

  await files.writeText(seedFile, '{"plex":{"accessToken":""}}')
  const { added, missing } = await runDevSeed(dispatch, 'all')
  expect([added, missing.length, missing[3]]).toEqual([[], 6, 'Plex (not in the seed file)'])
  expect(await getServers()).toEqual([])
})

test('a seed connects every kind of server, and the probe describes them without their secrets', async () => {
  const apiKey = '0b9c7a52-kavita-key-5e1f'
  const plexToken = plex.serverTokens.issue()
  storyteller.addBook({ title: 'Tale' })
  abs.put({ id: 'tale', files: [absFile('1.mp3', 1)] })
  plex.put({ ratingKey: 'tale', tracks: [plexTrack('One', 1, 1)] })
  opds.route(`GET /api/opds/${apiKey}/new`, () =>
    xml(
      feedXml(
        'Né',
        `<entry><link rel="acquisition"\n length="7" href="/api/opds/${apiKey}/1"/></entry>${bookEntry('B')}`,
      ),
    ),
  )
  Object.assign(process.env, {
    LECTERN_STORYTELLER_URL: storyteller.url,
    LECTERN_STORYTELLER_USERNAME: 'reader',
    LECTERN_STORYTELLER_PASSWORD: ' right-password ',
    LECTERN_AUDIOBOOKSHELF_URL: abs.url,
    LECTERN_AUDIOBOOKSHELF_USERNAME: ABS_ACCOUNT.username,
    LECTERN_AUDIOBOOKSHELF_PASSWORD: ABS_ACCOUNT.password,
    LECTERN_CALIBRE_WEB_OPDS_URL: `${opds.url}/opds`,
    LECTERN_CALIBRE_WEB_USERNAME: 'reader',
    LECTERN_CALIBRE_WEB_PASSWORD: 'secret',
  })
  await files.writeText(
    seedFile,
    JSON.stringify({
      plex: { machineIdentifier: PLEX_MACHINE, sectionKey: '1', accessToken: plexToken, baseUrl: plex.url },
      kavita: { opdsUrl: `${opds.url}/api/opds/${apiKey}` },
    }),
  )
  expect(await runDevSeed(dispatch, 'all')).toEqual({
    added: ['Storyteller', 'Audiobookshelf', 'Calibre-Web OPDS', 'Plex', 'Kavita OPDS'],
    missing: ['Jellyfin (not in the seed file)'],
    failed: [],
  })
  expect(await readBasicCredentials(await serverOf('opds_manual'))).toEqual({
    username: 'reader',
    password: 'secret',
  })
  // Wait for the first syncs of Audiobookshelf and Plex
  await vi.waitFor(async () => expect(await column('book')).toHaveLength(2), 10_000)

  abs.fail('/api/items/tale', { reply: { status: 500 } })
  const report = await probeSourcePayloads()
  for (const line of [
    '  /books returned 1\n  book keys: ',
    '    isbn: ABSENT',
    '  LISTING item keys: ',
    '  FAILED: HTTP 500',
    `  ${opds.url}/opds/new failed: HTTP 404`,
    '  TRACKS: 1',
    '/api/opds/•••/new: 1 entries, ',
    '  ACQ <link rel="acquisition" length="7" href="/api/opds/•••/1"/>',
  ])
    expect(report).toContain(line)
  for (const secret of [
    apiKey,
    plexToken,
    await readServerToken((await serverOf('storyteller_manual')).uuid),
  ])
    expect(report).not.toContain(secret)

  process.env.LECTERN_STORYTELLER_PASSWORD = 'wrong'
  expect(await runDevSeed(dispatch, 'all')).toMatchObject({
    added: ['Audiobookshelf', 'Calibre-Web OPDS'],
    failed: ['Storyteller'],
  })
  await vi.waitFor(async () => expect(await column('book')).toHaveLength(1), 10_000)
}, 40_000)

test('each reset removes more than the one before, and a wiped library is as usable as a new one', async () => {
  await runDevReset(dispatch, 'servers')
  const [statuses, builtInLists] = [await column('status'), await column('list')]
  await addServer('orbit', 'bookorbit_manual')
  await addBooks({ remote: { on: 'orbit', progress: 0.5 }, local: { progress: 0.2, status: 'Reading' } })
  for (const uuid of ['remote', 'local']) setBookStorageDir(uuid, `Books/${uuid}`)
  const folders = [
    getBookDirUrl('remote'),
    getBookDirUrl('local'),
    ...['backups', 'TTSModels'].map((name) => dataDirectory + name),
  ]
  for (const folder of folders) await files.makeDirectoryAsync(folder, { intermediates: true })
  const account = await upsertReadingAccount({
    provider: 'hardcover',
    providerUserId: '1',
    username: 'ida',
    displayName: null,
    avatarUrl: null,
    scopes: [],
  })
  const keys = [
    'server.orbit.bookorbit.session',
    `readingAccount.${account.uuid}.refresh`,
    'plex_auth_session',
    'backup.passphrase',
  ]
  for (const key of keys) await secureStore.write(key, 'secret')
  await keyValues.set('note', 'kept')
  await updatePreferences({ icloudSync: true, showPatreonMockup: true })
  const left = async () => ({
    books: await column('book'),
    folders: await Promise.all(folders.map((folder) => files.exists(folder))),
    secrets: await Promise.all(keys.map(async (key) => (await secureStore.read(key)) !== null)),
    settings: [(await getPreferences()).showPatreonMockup, await keyValues.get('note')],
  })

  expect(await runDevReset(dispatch, 'servers')).toMatchObject({ serversRemoved: 1, tablesWiped: 0 })
  expect(await left()).toEqual({
    books: ['local'],
    folders: [false, true, true, true],
    secrets: [false, true, true, true],
    settings: [true, 'kept'],
  })
  expect([(await getPreferences()).icloudSync, (await getPreferences()).icloudServerTombstones]).toEqual([
    false,
    {},
  ])

  await runDevReset(dispatch, 'keep-backups', { reload: false })
  expect(await left()).toEqual({
    books: [],
    folders: [false, false, true, true],
    secrets: [false, false, false, true],
    settings: [false, null],
  })
  expect((await getPreferences()).icloudSync).toBe(false)

  await runDevReset(dispatch, 'all', { reload: false })
  expect(await left()).toMatchObject({
    folders: [false, false, false, false],
    secrets: [false, false, false, false],
  })
  expect([await column('status'), await column('list')]).toEqual([statuses, builtInLists])
})
