import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { deleteBook } from '#app/database/books/book-removal.ts'
import { db } from '#app/database/handles.ts'
import { store } from '#app/startup/store.ts'
import { openLibrary } from '../../../../test/library.ts'
import { file, startTestServer } from '../../../../test/servers/base.ts'
import { bookFile } from '../../../../test/servers/opds.ts'
import type { CuriosWebClient } from './client.ts'
import { findImportedBook, loadImportedCuriosIds, syncCuriosLibrary } from './library-sync.ts'

// Made once, because a file contains the time at which it was made
const bought = new Map(['Salt', 'Ember'].map((title) => [title, bookFile(title)]))
const site = await startTestServer({
  'GET /files/:title': (request) => file(request, bought.get(request.params.title!)!, 'application/epub+zip'),
})
vi.stubEnv('LECTERN_CURIOS_SITE', site.url)
beforeAll(() => openLibrary())
afterAll(() => site.stop())

const client: CuriosWebClient = {
  isSignedIn: async () => true,
  ownedBooks: async () =>
    ['Salt', 'Ember'].map((id) => ({ id, title: id, author: null, coverUrl: null, format: null })),
  bookAssets: async (id) => [{ url: `${site.url}/files/${id}`, name: null, extension: 'epub', sortOrder: 0 }],
}
const titles = async () =>
  (await db.selectFrom('book').select('title').orderBy('title').execute()).map(({ title }) => title)

test('a bought book counts as added only once it is in the library', async () => {
  const repair = site.fail('/files/Ember', {
    reply: { headers: { 'content-type': 'application/epub+zip' }, body: 'torn' },
  })
  expect(await syncCuriosLibrary(client, store.dispatch)).toMatchObject({
    added: [{ id: 'Salt' }],
    failed: [{ id: 'Ember' }],
  })
  expect([...(await loadImportedCuriosIds())]).toEqual(['Salt'])
  repair()
  expect(await syncCuriosLibrary(client, store.dispatch)).toMatchObject({
    added: [{ id: 'Ember' }],
    alreadyInLibrary: [{ id: 'Salt' }],
  })
  expect(await titles()).toEqual(['Ember', 'Salt'])

  // The user deletes a book, and asks for it again
  const salt = await db
    .selectFrom('book')
    .select('uuid')
    .where('title', '=', 'Salt')
    .executeTakeFirstOrThrow()
  await deleteBook(salt.uuid)
  await syncCuriosLibrary(client, store.dispatch)
  expect(await titles()).toEqual(['Ember'])
  const {
    added: [again],
  } = await syncCuriosLibrary(client, store.dispatch, new Set(['Salt']))
  expect(await titles()).toEqual(['Ember', 'Salt'])
  expect(await findImportedBook('Salt')).toBe(again!.bookUuid)

  // The store has a new edition of one, and new ids for both
  bought.set('Salt', bookFile('Salt: Revised'))
  const ownedBooks = async () =>
    (await client.ownedBooks()).map((book) => ({ ...book, id: `new-${book.id}` }))
  const bookAssets = (id: string) => client.bookAssets(id.replace('new-', ''))
  const report = await syncCuriosLibrary({ ...client, ownedBooks, bookAssets }, store.dispatch)
  expect(report).toMatchObject({ added: [{ title: 'Salt' }], alreadyInLibrary: [{ title: 'Ember' }] })
})
