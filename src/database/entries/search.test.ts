import { beforeAll, expect, test } from 'vitest'
import { db } from '#app/database/handles.ts'
import { insertRows } from '#app/database/insert-rows.ts'
import { setLinkingMode } from '#app/database/links/linking-mode.ts'
import { openLibrary } from '../../../test/library.ts'
import { addBooks, addServer, linkBooks } from '../../../test/small-library.ts'
import { getLibraryBooks } from './library-entries.ts'
import type { LibraryFilter } from './library-filter.ts'
import { searchLibraryBookIndex } from './search.ts'
import { matchSharedBook } from './share-matching.ts'

beforeAll(async () => {
  await openLibrary()
  setLinkingMode(true)
  await addServer('off', 'opds_manual')
  await db.updateTable('server').set({ enabled: 'false' }).execute()
  await addBooks({
    harbour: {
      title: 'The Glass Harbour',
      authors: ['Élise Dvořák'],
      narrators: ['Wren Lark'],
      ebook: 'NONE',
    },
    copy: { title: 'Glass Harbour', audiobook: 'NONE', opdsEntryId: 'id-7' },
    hidden: { title: 'Penguin Classics', on: 'off', ebook: 'NONE' },
    salt: { title: 'Salt &amp; Iron', tags: ['Glass'], series: { 'The Harbour': 1 }, status: 'Reading' },
    travel: { title: 'The Traveler&#39;s Wife', authors: ['Harbour Glass'] },
    war: { title: 'Война и мир', tags: ['[1984]'] },
  })
  await linkBooks('harbour', 'copy', 'hidden')
  await insertRows(db, 'creator', [{ uuid: 'garnett', name: 'Constance Garnett' }])
  await insertRows(db, 'bookToCreator', [
    { uuid: 'translated', bookUuid: 'war', creatorUuid: 'garnett', role: 'trl' },
  ])
})

test.each<[string, string, LibraryFilter?]>([
  ['glass', 'harbour travel salt'],
  // What has all words in one field comes first
  ['glass harb', 'harbour travel salt'],
  // One word in the title, one in the name of an author, a narrator or a translator
  ['glass élise', 'harbour'],
  ['wife glass', 'travel'],
  ['lark harbour', 'harbour'],
  ['мир garnett', 'war'],
  ['ÉLISE', 'harbour'],
  ['elise', 'harbour'],
  ['dvorak', 'harbour'],
  ['война', 'war'],
  ['[1984]', 'war'],
  ['wren', 'harbour'],
  ['wren', 'harbour', { collapse: 'rows' }],
  ['wren iron', ''],
  // A copy whose server is switched off
  ['penguin', ''],
  ['39', ''],
  ['wife 39', ''],
  ['salt & iron', 'salt'],
  ["traveler's", 'travel'],
  ['traveler’s', 'travel'],
  ['travelers wife', 'travel'],
  ['glass', 'salt', { status: 'reading' }],
  ['glass', 'salt', { relation: { kind: 'series', uuid: 'The Harbour of salt' } }],
  ['glass', 'copy harbour travel salt', { collapse: 'rows' }],
  ['glass', 'copy', { collapse: 'rows', formats: ['audiobook'] }],
  ['--', 'salt harbour travel war'],
])('"%s" finds %s %j', async (typed, found, filter = {}) => {
  const index = await searchLibraryBookIndex(typed.split(' '), filter)
  expect(index.map(({ uuid }) => uuid).join(' ')).toBe(found)
})

test('a shared book is found by its ids, or by the words of its title', async () => {
  const books = await getLibraryBooks()
  const find = (title: string, more = {}) =>
    matchSharedBook(books, { title, author: null, serverBookUuid: null, opdsEntryId: null, ...more }).map(
      ({ uuid }) => uuid,
    )
  expect(find('The Glass Harbour: A Novel')).toEqual(['harbour', 'travel'])
  expect(find('The Glass Harbour [Unabridged]')).toEqual(['harbour', 'travel'])
  expect(find('The Glass Harbour (Volume 5)')).toEqual([])
  expect(find('Salt - and more', { author: 'Nobody' })).toEqual(['salt'])
  expect(find('Of the and')).toEqual([])
  const known = books.map((book) => ({ ...book, opdsEntryId: book.uuid }))
  const shared = { title: 'The Glass Harbour', author: null, serverBookUuid: 'none', opdsEntryId: 'war' }
  expect(matchSharedBook(known, shared)).toMatchObject([{ uuid: 'war' }])
  // Linked copies share a title, so only the id tells that it is this book. The library shows it through "harbour"
  expect(find('Tide', { opdsEntryId: 'id-7' })).toEqual(['harbour'])
  // Another server's book can have the same number
  const numbered = books.map((book) => ({ ...book, opdsEntryId: book.uuid === 'travel' ? '7' : '12' }))
  const link = { ...shared, title: 'Glass Harbour', opdsEntryId: '12' }
  expect(matchSharedBook(numbered, link)).toMatchObject([{ uuid: 'harbour' }])
  expect(matchSharedBook(numbered, { ...link, opdsEntryId: '7', title: 'War' })).toEqual([])
  const sequel = { ...numbered[0]!, uuid: 'sequel', title: 'Glass Harbour Rising', opdsEntryId: '8' }
  const found = matchSharedBook([sequel, ...numbered], { ...link, opdsEntryId: '8' })
  expect(found.map(({ uuid }) => uuid)).toContain('harbour')
  // Edited by whoever shares it
  const retitled = { ...link, title: 'Our Favourite', author: 'Élise Dvořák' }
  expect(matchSharedBook(numbered, retitled)).toMatchObject([{ uuid: 'harbour' }])
})

test('a double name with two capitals is found however it is typed', async () => {
  await insertRows(db, 'book', [{ uuid: 'double', title: 'Салтыков-Щедрин' }])
  for (const typed of ['Салтыков-Щедрин', 'салтыков-щедрин'])
    expect(await searchLibraryBookIndex([typed])).toMatchObject([{ uuid: 'double' }])
})

test('a book is found by its whole title, however many others have that word', async () => {
  const others = Array.from({ length: 600 }, (_, number) => ({
    uuid: `${number}`,
    title: `Little ${number}`,
  }))
  const hood = { uuid: 'hood', title: 'The Merry Adventures of Robin Hood' }
  await insertRows(db, 'book', [...others, { uuid: 'it', title: 'It' }, hood])
  expect((await searchLibraryBookIndex(['it']))[0]).toEqual({ uuid: 'it', letter: 'I' })
  await insertRows(db, 'creator', [{ uuid: 'reader', name: 'Robin Reader' }])
  const credits = others.map(({ uuid }) => ({ uuid, bookUuid: uuid, creatorUuid: 'reader', role: 'nrt' }))
  await insertRows(db, 'bookToCreator', credits)
  expect((await searchLibraryBookIndex(['robin']))[0]).toEqual({ uuid: 'hood', letter: 'T' })
  const pastedPage = Array.from({ length: 1200 }, () => 'war')
  expect(await searchLibraryBookIndex(pastedPage)).toEqual([])
})
