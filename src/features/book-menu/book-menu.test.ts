import { beforeAll, expect, test, vi } from 'vitest'
import { type EntryBook, getEntryBook } from '#app/database/entries/entry-books.ts'
import { db } from '#app/database/handles.ts'
import type { BookFormat } from '#app/database/schema.ts'
import { getAvailableFormats } from '#app/features/library/action-model.ts'
import { getDownloadedFormats, removalOf } from '#app/features/library/downloaded-formats.ts'
import { formatRowsOfEntry } from '#app/features/library/format-rows.ts'
import { currentDialog } from '#app/platform/display/dialogs.ts'
import { addEntry, openLibraryWithServers } from '../../../test/entries.ts'
import type { SmallBook } from '../../../test/small-library.ts'
import { type BookActionRunnerInputs, createBookActionRunner } from './action-runner.ts'
import { buildBookMenuModel, listMenuItems } from './menu-model.ts'
import type { BookMenuInput } from './menu-types.ts'
import { createNarrationState } from './narration-action.ts'

beforeAll(openLibraryWithServers)

const menuOf = (book: EntryBook, input: Partial<BookMenuInput> = {}) =>
  buildBookMenuModel({
    surface: 'details',
    book,
    availableFormats: getAvailableFormats(book),
    downloadedFormats: getDownloadedFormats(book),
    entryRows: formatRowsOfEntry(book),
    lists: [],
    ...input,
  })
const titlesOf = (...given: Parameters<typeof menuOf>) =>
  listMenuItems(menuOf(...given)).map(({ title }) => title)

test('each surface offers its own actions', async () => {
  const book = await addEntry({ ebook: 'DOWNLOADED', status: 'Reading' }, { on: 'Den', audiobook: 'QUEUED' })
  const shared = ['Remove Ebook', 'Cancel Audiobook download', 'Mark as finished', 'Mark as unread']
  expect(titlesOf(book, { surface: 'cover' })).toEqual(['Book details', 'Read', 'Share book', ...shared])
  expect(titlesOf(book)).toEqual([
    'Share book',
    'Open Audiobook',
    'Link Another Version…',
    'Unlink from Group…',
    ...shared,
    'Edit Metadata…',
  ])
  expect(menuOf(book).sections.find(({ key }) => key === 'downloads')).toEqual({
    key: 'downloads',
    nodes: [expect.objectContaining({ kind: 'submenu' })],
  })
})

test.each([
  ['DOWNLOADED', ['read-book', 'listen-book']],
  ['NONE', ['read-book']],
] as const)('a cover opens what any copy has on the device: its audiobook is %s', async (audiobook, keys) => {
  const book = await addEntry({ ebook: 'DOWNLOADED' }, { on: 'Den', audiobook })
  const items = listMenuItems(menuOf(book, { surface: 'cover' })).map(({ actionKey }) => actionKey)
  expect(items.filter((key) => /^(read|listen)-book$/.test(key))).toEqual(keys)
})

test('the files of a book whose server is switched off can be removed', async () => {
  const { uuid } = await addEntry({ on: 'Shelf', ebook: 'DOWNLOADED' })
  const switchServer = (enabled: 'true' | 'false') =>
    db.updateTable('server').set({ enabled }).where('uuid', '=', 'Shelf').execute()
  await switchServer('false')
  expect(titlesOf((await getEntryBook(uuid))!, { surface: 'cover' })).toContain('Remove Ebook')
  await switchServer('true')
})

test('a finished book is told that a list would not keep it', async () => {
  const lists = [{ uuid: 'next', name: 'Next', shortName: null, autoRemoveCompleted: true }]
  const items = listMenuItems(menuOf(await addEntry({ status: 'Completed' }), { surface: 'listen', lists }))
  expect(items).toMatchObject([
    { title: 'Share book' },
    { actionKey: 'list:next', icon: { tint: 'muted' }, subtitle: 'Removes finished books' },
    { title: 'Mark as unread' },
  ])
})

test.each([
  [null, ['Generate Audio']],
  ['GENERATING', ['Stop Generating']],
  ['ERROR', ['Retry Generating Audio', 'Discard Failed Audio']],
] as const)('with the narration job %s the menu offers %j', async (status, titles) => {
  const book = await addEntry({ ebook: 'DOWNLOADED' })
  const narrationJob = status && {
    bookUuid: book.uuid,
    status,
    chaptersDone: 0,
    chaptersTotal: 0,
    error: null,
  }
  const items = listMenuItems(
    menuOf({ ...book, narrationJob }, { createNarrationEnabled: true, createNarrationSupported: true }),
  )
  expect(items.filter(({ actionKey }) => actionKey.endsWith('-narration')).map(({ title }) => title)).toEqual(
    titles,
  )
})

test('no audio is generated for a serial, whose next chapters it would lack', async () => {
  const book = await addEntry({ ebook: 'DOWNLOADED' })
  const stateOf = (entry: EntryBook) =>
    createNarrationState({ enabled: true, platformSupported: true, book: entry }).kind
  expect([stateOf(book), stateOf({ ...book, isRoyalRoad: 1 })]).toEqual(['available', 'hidden'])
})

test('a recording can be continued and deleted from the page of each linked copy', async () => {
  const { uuid, sources } = await addEntry(
    { ebook: 'DOWNLOADED' },
    { ebook: 'DOWNLOADED', readaloud: 'DOWNLOADED' },
  )
  const holder = sources.map(({ bookUuid }) => bookUuid).find((one) => one !== uuid)!
  const stateWith = async (metadata: object) => {
    await db
      .updateTable('readaloud')
      .set({ generated: 'true', audioManifest: JSON.stringify({ metadata }) })
      .where('bookUuid', '=', holder)
      .execute()
    return createNarrationState({ enabled: true, platformSupported: true, book: await getEntryBook(uuid) })
  }
  expect(await stateWith({ unfinished: {} })).toMatchObject({ kind: 'available', targetBookUuid: holder })
  expect(await stateWith({})).toEqual({ kind: 'hidden' })
  expect(titlesOf((await getEntryBook(uuid))!)).toContain('Delete Generated Audio')
})

function runnerOf(book: EntryBook, overrides: Partial<BookActionRunnerInputs> = {}) {
  const calls: string[] = []
  const record = (name: string) => async () => void calls.push(name)
  const recordFormat = (name: string) => (uuid: string, format: BookFormat) =>
    void calls.push(`${name} ${format}${uuid === book.uuid ? '' : ` of ${uuid}`}`)
  const runAction = createBookActionRunner({
    book,
    downloadedFormats: getDownloadedFormats(book),
    statuses: [{ uuid: 'done', name: 'COMPLETED' }],
    locatorInputs: { fallbackHref: '/', fallbackType: 'text/html' },
    logPrefix: '[test]',
    handlers: {},
    onDownload: recordFormat('download'),
    onCancelDownload: recordFormat('cancel'),
    onDeleteDownload: recordFormat('delete'),
    updateStatus: record('status'),
    setEntryProgress: record('place'),
    addBookToList: record('add'),
    removeBookFromList: record('remove'),
    ...overrides,
  })
  return { runAction, calls }
}
/** Presses a button of the alert in front, and returns its title. */
async function answer(text: string) {
  const dialog = currentDialog()!
  dialog.answer(text)
  await new Promise((resolve) => setImmediate(resolve))
  return dialog.title
}

test.each([
  [{ ebook: 'DOWNLOADED' }, 'Delete book', 'Delete'],
  [{ ebook: 'DOWNLOADED', on: 'Shelf' }, 'Remove Ebook', 'Remove'],
] as const)('removing %o asks "%s", even when the key is stale', async (copy, title, button) => {
  const book = await addEntry(copy)
  const { runAction, calls } = runnerOf(book)
  runAction('download:ebook')
  expect(await answer('Cancel')).toBe(title)
  expect(calls).toEqual([])
  runAction(`download:ebook@${book.uuid}:download`)
  await answer(button)
  expect(calls).toEqual(['delete ebook'])
})

const linked = { on: 'Shelf', ebook: 'NONE' } as const
test.each<[SmallBook[], 'files' | 'format' | 'copy', string]>([
  [[linked, { ebook: 'DOWNLOADED' }], 'copy', 'this version and its files entirely. The other ebook stays.'],
  [[linked, { ebook: 'DOWNLOADED', audiobook: 'DOWNLOADED' }], 'format', "the ebook's files"],
  [[linked, { ebook: 'DOWNLOADED', audiobook: 'NONE' }], 'copy', 'this version and its files'],
  [[linked, { on: 'Tales', ebook: 'DOWNLOADED', audiobook: 'DOWNLOADED' }], 'files', 'stays on its server'],
  [
    [
      { ...linked, ebook: 'DOWNLOADED' },
      { on: 'Tales', ebook: 'DOWNLOADED' },
    ],
    'files',
    'The other ebook stays on this device.',
  ],
  [[{ ebook: 'DOWNLOADED', audiobook: 'DOWNLOADED' }], 'copy', 'removes the book and its files'],
])('removing the last ebook of %j deletes its %s', async (copies, removal, question) => {
  const book = await addEntry(...copies)
  const { bookUuid } = book.sources.at(-1)!
  expect(removalOf(book, bookUuid, 'ebook')).toBe(removal)
  runnerOf(book).runAction(`download:ebook@${bookUuid}:remove`)
  expect(currentDialog()?.message).toContain(question)
  await answer('Cancel')
})

test('removing audio that was generated from an imported ebook leaves the ebook', async () => {
  const book = await addEntry({ ebook: 'DOWNLOADED', readaloud: 'DOWNLOADED' })
  const sources = book.sources.map((copy) => ({ ...copy, readaloudGenerated: 'true' as const }))
  const removal = (...formats: BookFormat[]) => removalOf({ ...book, sources }, book.uuid, ...formats)
  expect([removal('readaloud'), removal('readaloud', 'ebook')]).toEqual(['files', 'copy'])
})

test('keys reach their callbacks, and unknown ones nothing', async () => {
  const { runAction, calls } = runnerOf(await addEntry({ on: 'Den', ebook: 'NONE', audiobook: 'QUEUED' }))
  for (const key of [
    'download:audiobook',
    'download:ebook',
    'download:video',
    'version:other',
    'unknown',
    'list:next',
    'download:ebook@copy:remove',
  ])
    runAction(key)
  await answer('Remove')
  expect(calls).toEqual(['cancel audiobook', 'download ebook', 'add', 'delete ebook of copy'])
})

test('finishing stores status and place in one go', async () => {
  const updateStatus = vi.fn<BookActionRunnerInputs['updateStatus']>(async () => null)
  const { runAction, calls } = runnerOf(await addEntry({ ebook: 'DOWNLOADED' }), { updateStatus })
  runAction('mark-finished')
  await answer('OK')
  expect(updateStatus).toHaveBeenCalledExactlyOnceWith(
    'done',
    expect.objectContaining({ locations: expect.objectContaining({ totalProgression: 1 }) }),
  )
  expect(calls).toEqual([])
})

test.each([
  ['mark-finished', true],
  ['reset-progress', false],
])('%s also marks the episodes of a podcast', async (key, played) => {
  const setEpisodesPlayed = vi.fn<NonNullable<BookActionRunnerInputs['setEpisodesPlayed']>>(async () => null)
  const show = { ...(await addEntry({ audiobook: 'NONE' })), podcast: {} as EntryBook['podcast'] }
  runnerOf(show, { setEpisodesPlayed }).runAction(key)
  await answer('OK')
  expect(setEpisodesPlayed).toHaveBeenCalledExactlyOnceWith(played)
})
