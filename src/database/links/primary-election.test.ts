import { beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { deleteBook } from '#app/database/books/book-removal.ts'
import { withoutForeignKeys } from '#app/database/connection/without-foreign-keys.ts'
import { db } from '#app/database/handles.ts'
import { insertRows } from '#app/database/insert-rows.ts'
import type { BookFormat, DownloadStatus, NewTableRow } from '#app/database/schema.ts'
import { setServerLibraryEnabled } from '#app/database/servers/libraries.ts'
import { registerFilesShelfFlush } from '#app/database/storage/files-shelf-marks.ts'
import { openLibrary } from '../../../test/library.ts'
import {
  electPrimary,
  listGroupPrimaries,
  reelectGroupOfBook,
  reelectGroupsTouchingServer,
  reelectPrimaries,
  selfHealGroups,
} from './primary-election.ts'

beforeAll(openLibrary)
beforeEach(async () => {
  await db.deleteFrom('bookGroup').execute()
  await db.deleteFrom('book').execute()
  await db.deleteFrom('server').execute()
  await insertRows(db, 'server', [
    { uuid: 'on', baseUrl: 'http://127.0.0.1', provider: 'plex_manual' },
    { uuid: 'off', baseUrl: 'http://127.0.0.1', provider: 'opds_manual', enabled: 'false' },
    { uuid: 'serials', baseUrl: 'http://127.0.0.1', provider: 'patreon_manual' },
  ])
})

type Copy = Partial<NewTableRow<'book'>> & { [Format in BookFormat]?: DownloadStatus }
/** The older come first, unless they say when they were added. */
async function link(groupUuid: string, copies: Record<string, Copy>, pinned: string | null = null) {
  await insertRows(db, 'bookGroup', [{ uuid: groupUuid, pinnedPrimaryBookUuid: pinned }])
  for (const [at, [uuid, { ebook, audiobook, readaloud, ...book }]] of Object.entries(copies).entries()) {
    await insertRows(db, 'book', [{ uuid, title: 'Emma', createdAt: `2026-01-0${at + 1}`, ...book }])
    for (const [format, downloadStatus] of Object.entries({ ebook, audiobook, readaloud }))
      if (downloadStatus)
        await insertRows(db, format as 'readaloud', [
          {
            uuid,
            bookUuid: uuid,
            downloadStatus,
            ...(format === 'readaloud' && { status: 'ALIGNED' }),
          } as never,
        ])
    await insertRows(db, 'bookLink', [{ uuid, groupUuid, bookUuid: uuid, bookKey: uuid, origin: 'manual' }])
  }
}

test.each<[string, Record<string, Copy>, string?]>([
  ['usable', { a: { serverUuid: 'off', readaloud: 'DOWNLOADED' }, b: { serverUuid: 'on' } }],
  ['a serial', { a: { readaloud: 'DOWNLOADED' }, b: { serverUuid: 'serials', ebook: 'NONE' } }],
  ['with a readaloud', { a: { ebook: 'DOWNLOADED', audiobook: 'NONE' }, b: { readaloud: 'NONE' } }],
  ['with text and sound', { a: { ebook: 'DOWNLOADED' }, b: { ebook: 'NONE', audiobook: 'NONE' } }],
  ['with text', { a: { audiobook: 'DOWNLOADED' }, b: { ebook: 'NONE' } }],
  ['with sound', { a: {}, b: { audiobook: 'NONE' } }],
  ['with a title', { a: { title: ' [Unknown] ', ebook: 'DOWNLOADED' }, b: { ebook: 'NONE' } }],
  [
    'downloaded in its best format',
    { a: { readaloud: 'NONE', ebook: 'DOWNLOADED' }, b: { readaloud: 'DOWNLOADED' } },
  ],
  ['older', { a: {}, b: { createdAt: '2025-12-31' } }],
  ['first by its uuid', { c: {}, b: { createdAt: '2026-01-01' } }],
  ['pinned', { a: { readaloud: 'DOWNLOADED' }, b: {} }, 'b'],
  ['not pinned, when that one is switched off', { a: { serverUuid: 'off', ebook: 'NONE' }, b: {} }, 'a'],
])('a group is shown through the copy that is %s', async (_, copies, pinned) => {
  await link('group', copies, pinned)
  expect(await electPrimary('group')).toBe('b')
  expect(await listGroupPrimaries()).toEqual(new Map([['group', pinned ?? 'b']]))
})

test('an entry moves to another copy when its BookOrbit library is hidden, and back', async () => {
  await insertRows(db, 'server', [
    { uuid: 'orbit', baseUrl: 'http://127.0.0.1', provider: 'bookorbit_manual' },
  ])
  await insertRows(db, 'serverLibrary', [{ uuid: 'comics', serverUuid: 'orbit', key: '2', label: 'Comics' }])
  await insertRows(db, 'bookorbitBook', [{ serverUuid: 'orbit', remoteId: 5, libraryId: 2, data: '{}' }])
  await link('group', { orbit: { serverUuid: 'orbit', opdsEntryId: '5', ebook: 'NONE' }, sound: {} }, 'orbit')
  const shown = async (enabled: boolean) => {
    await setServerLibraryEnabled({ uuid: 'comics', enabled })
    return (await db.selectFrom('bookGroup').select('primaryBookUuid').executeTakeFirst())?.primaryBookUuid
  }
  expect([await shown(true), await shown(false), await shown(true)]).toEqual(['orbit', 'sound', 'orbit'])
})

test('an entry moves to another copy when its server is switched off, and back', async () => {
  await link('touched', { device: { ebook: 'DOWNLOADED' }, remote: { serverUuid: 'on', readaloud: 'NONE' } })
  await link('apart', { c: {}, d: { serverUuid: 'off' } })
  const switchServer = (enabled: 'true' | 'false') =>
    db.updateTable('server').set({ enabled }).where('uuid', '=', 'on').execute()
  const primaries = async () => Object.fromEntries(await listGroupPrimaries())

  const shelf = vi.fn()
  registerFilesShelfFlush(shelf)
  shelf.mockClear()
  expect(await reelectGroupsTouchingServer('on')).toBe(1)
  expect(await primaries()).toEqual({ touched: 'remote', apart: null })
  expect(await reelectGroupsTouchingServer('on')).toBe(0)
  // The entry's name may be another one now
  expect(shelf).toHaveBeenCalledTimes(1)
  await switchServer('false')
  expect(await reelectGroupsTouchingServer('on')).toBe(1)
  expect(await primaries()).toEqual({ touched: 'device', apart: null })
  await switchServer('true')
  await reelectGroupOfBook('device')
  expect(await primaries()).toEqual({ touched: 'remote', apart: null })
})

test('an entry outlives the copy that stood for it', async () => {
  await link('group', { a: { readaloud: 'NONE' }, b: {}, c: { ebook: 'NONE' } })
  expect(await electPrimary('group')).toBe('a')
  await deleteBook('a')
  expect(await listGroupPrimaries()).toEqual(new Map([['group', 'c']]))
})

test.each([
  ['pinned copy', {}, 'a'],
  ['copy with the most formats', { ebook: 'NONE', audiobook: 'NONE' }, undefined],
] as const)('the %s stands for its entry again when it is back', async (_, formats, pinned) => {
  await link('group', { a: formats, b: { ebook: 'NONE' } }, pinned)
  await electPrimary('group')
  await withoutForeignKeys((transaction) => transaction.deleteFrom('book').where('uuid', '=', 'a').execute())
  await selfHealGroups()
  const primary = () => db.selectFrom('bookGroup').select('primaryBookUuid').executeTakeFirst()
  expect([await reelectPrimaries(), await primary()]).toEqual([0, { primaryBookUuid: 'b' }])
  await insertRows(db, 'book', [{ uuid: 'a', title: 'Emma' }])
  expect([await reelectPrimaries(), await primary()]).toEqual([1, { primaryBookUuid: 'a' }])
  expect(await reelectPrimaries()).toBe(0)
})

test('groups end when they join nothing, and keep a link whose book may come back', async () => {
  await link('alone', { a: {} })
  await link('waiting', { b: {}, gone: {} })
  await link('whole', { c: {}, d: {} })
  await insertRows(db, 'bookGroup', [{ uuid: 'empty' }])
  await electPrimary('whole')
  await db.updateTable('bookGroup').set({ primaryBookUuid: 'gone' }).where('uuid', '=', 'waiting').execute()
  await withoutForeignKeys((transaction) =>
    transaction.deleteFrom('book').where('uuid', '=', 'gone').execute(),
  )

  expect(await selfHealGroups()).toEqual({ reElected: 1, dissolved: 2 })
  expect(await listGroupPrimaries()).toEqual(
    new Map([
      ['waiting', 'b'],
      ['whole', 'c'],
    ]),
  )
  expect(await electPrimary('alone')).toBeNull()
})
