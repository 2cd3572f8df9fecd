import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { compare, medianOf, type Area } from './measure.ts'

export const library: Area = async function* ({ host, page, mediaAddress }) {
  const opened = await page.evaluate(async () => {
    const { openLibrary } = await app.libraryModules()
    return app.timed(openLibrary)
  })
  yield { name: 'a new library through all its steps', measured: opened, atMost: 2000, unit: 'ms' }

  const documents = new URL('documents/', `file://${host.data}/`).href
  const roundTrip = () => page.evaluate((uri) => app.medianOf(200, () => app.files.exists(uri)), documents)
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
        const { db, medianOfHundreds } = await app.libraryModules()
        return medianOfHundreds(() => db.selectFrom('server').selectAll().execute())
      }),
    yardstick: roundTrip,
  })
  yield compare('a setting that was read before', 0.2, {
    measured: () =>
      page.evaluate(async () => {
        const { getPreference, medianOfHundreds } = await app.libraryModules()
        return medianOfHundreds(() => getPreference('logLevel'))
      }),
    yardstick: roundTrip,
  })

  const file = new DatabaseSync(join(host.data, 'database/vuruzaviviv.ud'), { readOnly: true })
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
  await page.evaluate(async () => (await app.libraryModules()).db.destroy())
}
