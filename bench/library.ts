import type { LibraryFilter } from '#app/database/entries/library-filter.ts'
import { compare, medianOf, type Area } from './measure.ts'

/** Every sort order, and the most expensive filters. */
const indexes: Record<string, LibraryFilter> = {
  'by title': { feeds: 'none' },
  'by author': { feeds: 'none', sortBy: 'author' },
  'by date': { feeds: 'none', sortBy: 'recent' },
  'of audiobooks': { feeds: 'none', formats: ['audiobook'] },
  'of what is elsewhere': { feeds: 'none', download: 'not-downloaded' },
  'of unread books': { feeds: 'none', status: 'unread' },
  'with all filters': {
    feeds: 'none',
    formats: ['ebook', 'audiobook'],
    formatMode: 'and',
    download: 'downloaded',
    status: 'unread',
    sortBy: 'author',
  },
}

export const library: Area = async function* ({ host, page, mediaAddress }) {
  const opened = await page.evaluate(async () => {
    const { openLibrary } = await app.libraryModules()
    return app.timed(openLibrary)
  })
  yield { name: 'a new library through all its steps', measured: opened, atMost: 2000, unit: 'ms' }

  const documents = new URL('documents/', `file://${host.data}/`).href
  const roundTrip = () => page.evaluate((uri) => app.medianOfHundreds(() => app.files.exists(uri)), documents)
  yield compare('the check of a current library', 10, {
    measured: () =>
      page.evaluate(async () => {
        const { migrateDatabase } = await app.libraryModules()
        return app.medianOf(20, () => migrateDatabase({}))
      }),
    yardstick: roundTrip,
  })

  await page.evaluate(async () => (await app.libraryModules()).fillLibrary(10_000))
  yield compare('a read that the read cache answers', 0.2, {
    measured: () =>
      page.evaluate(async () => {
        const { db } = await app.libraryModules()
        return app.medianOfHundreds(() => db.selectFrom('server').selectAll().execute())
      }),
    yardstick: roundTrip,
  })
  yield compare('a setting that was read before', 0.2, {
    measured: () =>
      page.evaluate(async () => {
        const { getPreference } = await app.libraryModules()
        return app.medianOfHundreds(() => getPreference('logLevel'))
      }),
    yardstick: roundTrip,
  })

  const file = host.openDatabase()
  file.exec('pragma cache_size = -32000')
  const books = file.prepare('select * from book order by title')
  const text = JSON.stringify(books.all().map((row) => Object.values(row)))
  await page.evaluate(([uri, rows]) => app.files.writeText(uri!, rows!), [documents + 'books', text])
  const address = mediaAddress(documents + 'books')
  yield compare('10,000 books with all their columns', 2, {
    measured: () =>
      page.evaluate(async () => {
        const { db } = await app.libraryModules()
        return app.medianOf(5, () => db.selectFrom('book').selectAll().orderBy('title').execute())
      }),
    yardstick: async () =>
      (await medianOf(5, () => books.all())) +
      (await page.evaluate(
        (at) => app.medianOf(5, async () => (await (await fetch(at)).blob()).text()),
        address,
      )),
  })
  file.close()

  await page.evaluate(async () => (await app.libraryModules()).setLinkingMode(true))
  for (const [name, filter] of Object.entries(indexes))
    yield compare(
      `the library's index ${name}`,
      2,
      {
        measured: () =>
          page.evaluate(async (given) => {
            const { getLibraryBookIndex } = await app.libraryModules()
            return app.medianOf(5, () => getLibraryBookIndex(given))
          }, filter),
        // Each filter has to read every book
        yardstick: () =>
          page.evaluate(async () => {
            const { db } = await app.libraryModules()
            const plain = db.selectFrom('book').select(['uuid', 'title']).orderBy('title')
            return app.medianOf(5, () => plain.execute())
          }),
      },
      // On a busy machine, five measurements differ by half
      { rounds: 11 },
    )

  const fifty = await page.evaluate(async () => {
    const { getBooksByUuids, getLibraryBookIndex } = await app.libraryModules()
    const index = await getLibraryBookIndex()
    const seen = index.slice(4000, 4050).map(({ uuid }) => uuid)
    return app.medianOf(20, () => getBooksByUuids(seen))
  })
  yield { name: 'the rows of 50 books', measured: fifty, atMost: 15, unit: 'ms' }

  const slowestKey = await page.evaluate(async () => {
    const { searchLibraryBookIndex } = await app.libraryModules()
    const typed = 'golden harbour'
    const keys: number[] = []
    for (let length = 1; length <= typed.length; length++) {
      const terms = typed.slice(0, length).split(' ')
      keys.push(await app.medianOf(5, () => searchLibraryBookIndex(terms, { feeds: 'none' })))
    }
    return Math.max(...keys)
  })
  yield { name: 'a search, the slowest key', measured: slowestKey, atMost: 60, unit: 'ms' }

  const deleted = await page.evaluate(async () => {
    const { db, deleteServer, insertRows, uuidOf } = await app.libraryModules()
    const all = await db.selectFrom('book').select('uuid').execute()
    const highlights = all.map(({ uuid }) => ({ uuid, bookUuid: uuid, color: 'yellow', locator: '{}' }))
    await insertRows(db, 'highlight', highlights)
    const time = await app.timed(() => deleteServer(uuidOf('server', 1)))
    await db.destroy()
    return time
  })
  yield { name: 'a server with 2,000 books is deleted', measured: deleted, atMost: 2000, unit: 'ms' }
}
