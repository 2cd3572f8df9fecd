import { createBooks } from '#app/database/books/books.ts'
import { db } from '#app/database/handles.ts'
import { insertRows } from '#app/database/insert-rows.ts'
import type { BookFormat, DownloadStatus, NewTableRow, ServerProvider } from '#app/database/schema.ts'
import { getStatusByName } from '#app/database/shelves/statuses.ts'

export type SmallBook = Partial<NewTableRow<'book'>> & { [Format in BookFormat]?: DownloadStatus } & {
  /** The uuid of the book's server. */
  on?: string
  authors?: string[]
  narrators?: string[]
  /** The book's position in each series, by name. */
  series?: Record<string, number | null>
  tags?: string[]
  status?: 'Reading' | 'Completed'
  /** The progress, 0 to 1. */
  progress?: number
  /** When the book was last read, in milliseconds. */
  readAt?: number
}

/** Adds books by uuid. The first is the newest, unless they say when they were added. */
export async function addBooks(books: Record<string, SmallBook>): Promise<void> {
  const statuses = {
    Reading: (await getStatusByName('Reading')).uuid,
    Completed: (await getStatusByName('Completed')).uuid,
  }
  const file = (uuid: string, downloadStatus?: DownloadStatus) =>
    downloadStatus && { uuid: `file of ${uuid}`, downloadStatus }
  await createBooks(
    db,
    Object.entries(books).map(([uuid, said], number) => {
      const { on, authors = [], narrators = [], series = {}, tags = [], ...rest } = said
      const { ebook, audiobook, readaloud, status, progress, readAt = 1, ...columns } = rest
      const named = (name: string) => ({ uuid: `${name} of ${uuid}`, name })
      const locator = JSON.stringify({ href: 'a', type: 'b', locations: { totalProgression: progress } })
      return {
        book: {
          uuid,
          title: uuid,
          serverUuid: on ?? null,
          createdAt: `2026-01-01 00:00:${String(59 - number).padStart(2, '0')}`,
          ...columns,
        },
        ebook: file(uuid, ebook),
        audiobook: file(uuid, audiobook),
        readaloud: readaloud && { ...file(uuid, readaloud)!, status: 'ALIGNED' },
        creators: [
          ...authors.map((name) => ({ ...named(name), role: 'aut' })),
          ...narrators.map((name) => ({ ...named(name), role: 'nrt' })),
        ],
        series: Object.entries(series).map(([name, position]) => ({ ...named(name), position })),
        tags: tags.map(named),
        status: status && statuses[status],
        position:
          progress === undefined
            ? undefined
            : {
                uuid: `place in ${uuid}`,
                locator,
                timestamp: readAt,
                settledLocator: locator,
                settledAt: readAt,
              },
      }
    }),
  )
}

/**
 * Adds the chapters 1.xhtml, 2.xhtml… to every ebook and the tracks 1.mp3, 2.mp3… to every audiobook, with these
 * lengths in seconds.
 */
export async function addChapters(seconds: readonly number[]): Promise<void> {
  for (const [table, ending] of [
    ['ebook', 'xhtml'],
    ['audiobook', 'mp3'],
  ] as const) {
    const toc = seconds.map((duration, at) => ({
      href: `${at + 1}.${ending}`,
      title: `Chapter ${at + 1}`,
      duration,
    }))
    const manifest = JSON.stringify({ metadata: { title: 'Tale' }, toc, readingOrder: toc })
    await db.updateTable(table).set({ manifest }).execute()
  }
}

/** Links the books as copies of one book. The first represents them. */
export async function linkBooks(...bookUuids: string[]): Promise<void> {
  const [primaryBookUuid] = bookUuids
  const groupUuid = `group of ${primaryBookUuid}`
  await insertRows(db, 'bookGroup', [{ uuid: groupUuid, primaryBookUuid }])
  await insertRows(
    db,
    'bookLink',
    bookUuids.map((bookUuid) => ({
      uuid: `link of ${bookUuid}`,
      bookUuid,
      groupUuid,
      bookKey: bookUuid,
      origin: 'manual',
    })),
  )
}

export const addServer = (
  uuid: string,
  provider: ServerProvider,
  columns: Partial<NewTableRow<'server'>> = {},
) => insertRows(db, 'server', [{ uuid, provider, name: uuid, baseUrl: `http://${uuid}`, ...columns }])

/** Returns the books of a list that are in the library, in the reader's order, else as they were added. */
export async function booksOnList(listUuid: string): Promise<string[]> {
  const members = await db
    .selectFrom('bookToList')
    .innerJoin('book', 'book.uuid', 'bookUuid')
    .select('bookUuid')
    .where('listUuid', '=', listUuid)
    .orderBy('position')
    .orderBy('bookToList.createdAt')
    .execute()
  return members.map(({ bookUuid }) => bookUuid)
}
