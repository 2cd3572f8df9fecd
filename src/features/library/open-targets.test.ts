import { beforeAll, expect, test } from 'vitest'
import { getEntryBook } from '#app/database/entries/entry-books.ts'
import type { BookFormat } from '#app/database/schema.ts'
import { addEntry, openLibraryWithServers } from '../../../test/entries.ts'
import type { SmallBook } from '../../../test/small-library.ts'
import { homeOpenTargets, resolveBookTap } from './open-targets.ts'

beforeAll(openLibraryWithServers)

const ebook = { ebook: 'DOWNLOADED' } as const
const audiobook = { audiobook: 'DOWNLOADED' } as const
const readaloud = { readaloud: 'DOWNLOADED' } as const
test.each<[SmallBook[], expected: `${string} ${BookFormat} of ${number}` | undefined]>([
  [[{ ...ebook, ...audiobook }], 'listen audiobook of 0'],
  [[{ on: 'Tales', ...readaloud, ...audiobook }], 'read readaloud of 0'],
  [[{ on: 'Den', audiobook: 'NONE' }, ebook], 'read ebook of 1'],
  // The book's own come first
  [[{ on: 'Shelf', ...ebook }, audiobook], 'read ebook of 0'],
  // What only streams opens on the book's page
  [[{ on: 'Den', audiobook: 'NONE' }], undefined],
])('of %j, a tap on the cover opens: %s', async (copies, expected) => {
  const action = resolveBookTap(await addEntry(...copies), 'read')
  const opened =
    action.kind === 'open' ? `${action.mode} ${action.format} of ${action.bookUuid.split('.')[1]}` : undefined
  expect(opened).toBe(expected)
})

test('a readaloud opens instead of an audiobook, but generated audio only instead of one that streams', async () => {
  for (const [audioStatus, generated, opens] of [
    ['DOWNLOADED', 'false', true],
    ['DOWNLOADED', 'true', false],
    ['NONE', 'true', true],
  ] as const) {
    const { uuid, sources: copies } = await addEntry({ on: 'Den', audiobook: audioStatus }, readaloud)
    const sources = copies.map((copy) => ({ ...copy, readaloudGenerated: generated }))
    const linkedUuid = uuid.replace('.0', '.1')
    for (const opened of [uuid, linkedUuid]) {
      const entry = { ...(await getEntryBook(opened))!, sources }
      expect(homeOpenTargets(entry).listen?.bookUuid).toBe(opens ? linkedUuid : uuid)
    }
  }
})

test('an audiobook streams also while it waits for its download or is being downloaded', async () => {
  for (const status of ['NONE', 'QUEUED', 'DOWNLOADING'] as const) {
    const book = await addEntry({ on: 'Den', audiobook: status }, ebook)
    const listen = { bookUuid: book.uuid, format: 'audiobook' }
    expect(homeOpenTargets(book)).toMatchObject({ read: { format: 'ebook' }, listen })
  }
})
