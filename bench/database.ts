import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { compare, medianOf, medianWithPauses, timed, type Area } from './measure.ts'

const tables = (prefix = '') => `
create table ${prefix}book (id integer primary key, uuid text unique, title text, sort text, added integer,
  rating real, kind text, progress real, cover text, source integer) strict;
create table ${prefix}format (book integer references ${prefix}book, kind text, size integer) strict;
create index ${prefix}format_book on ${prefix}format (book);
create table ${prefix}position (book integer references ${prefix}book, at integer, place text) strict;
create index ${prefix}position_book on ${prefix}position (book);
${['author', 'series', 'tag']
  .map(
    (kind) => `create table ${prefix}${kind} (id integer primary key, name text unique) strict;
create table ${prefix}book_${kind} (book integer references ${prefix}book, ${kind} integer references ${prefix}${kind},
  place integer, primary key (book, ${kind})) strict, without rowid;`,
  )
  .join('\n')}`

const booksOf = (count: number) =>
  Array.from({ length: count }, (_, at) => ({
    id: at + 1,
    uuid: randomUUID(),
    title: `The Remarkable Book of Number ${at}`,
    sort: `remarkable book of number ${at}`,
    added: 1.7e12 + at,
    rating: (at % 50) / 10,
    kind: at % 3 ? 'ebook' : 'audio',
    progress: (at % 100) / 100,
    cover: `covers/${at}.jpg`,
    source: at % 4,
    author: `Author ${at % 900}`,
    series: `Series ${at % 500}`,
    tag: `Tag ${at % 60}`,
  }))
const columns = ['id', 'uuid', 'title', 'sort', 'added', 'rating', 'kind', 'progress', 'cover', 'source']
const named = ['author', 'series', 'tag']

/** The rows are sent once, to a table from which all others are filled. */
const importSteps = (prefix = '') => [
  `create temp table given as select ${[...columns, ...named].map((name) => `value ->> '${name}' as ${name}`).join()} from json_each(?)`,
  `insert into ${prefix}book select ${columns.join()} from given`,
  `insert into ${prefix}format select id, 'epub', id * 1000 from given`,
  `insert into ${prefix}position select id, added, '{"at":1}' from given`,
  ...named.flatMap((kind) => [
    `insert or ignore into ${prefix}${kind} (name) select ${kind} from given`,
    `insert into ${prefix}book_${kind} select given.id, own.id, 0 from given join ${prefix}${kind} own on own.name = given.${kind}`,
  ]),
  'drop table given',
]

const lightRows = `select ${columns.join()} from book order by sort`
const people = named.map(
  (kind) => `(select json_group_array(json_object('id', own.id, 'name', own.name)) from book_${kind} link
    join ${kind} own on own.id = link.${kind} where link.book = book.id) as ${kind}`,
)
const fullBooks = `select book.*, ${people.join()},
  (select json_group_array(json_object('kind', kind, 'size', size)) from format where book = book.id) as formats,
  (select json_group_array(json_object('at', at, 'place', place)) from position where book = book.id) as positions,
  (select count(*) from book_tag where book = book.id) as tags,
  (select max(at) from position where book = book.id) as last,
  (select sum(size) from format where book = book.id) as size
  from book where book.id > ? order by book.id limit 50`
const oneWrite = 'update book set progress = ? where id = ?'

export const database: Area = async function* ({ host, page, mediaAddress }) {
  const file = new DatabaseSync(join(host.data, 'database/bench.db'), { timeout: 5000 })
  file.exec('pragma cache_size = -32000; pragma journal_mode = wal; pragma foreign_keys = on')
  const importInside = (given: string, prefix?: string) => {
    file.exec('begin immediate')
    for (const sql of importSteps(prefix)) file.prepare(sql).run(...(sql.includes('?') ? [given] : []))
    file.exec('commit')
  }
  file.exec(tables())
  importInside(JSON.stringify(booksOf(10_000)))

  await page.evaluate(() => library.runScript('pragma foreign_keys = on; pragma journal_mode = wal'))

  const light = file.prepare(lightRows)
  const bytes = JSON.stringify(light.all().map((row) => Object.values(row)))
  const documents = new URL('documents/', `file://${host.data}/`).href
  await page.evaluate(([uri, text]) => app.files.writeText(uri!, text!), [documents + 'rows', bytes])
  const address = mediaAddress(documents + 'rows')
  yield compare('10,000 light rows as objects', 2, {
    measured: () =>
      page.evaluate((sql) => app.medianOf(5, async () => (await reader.execute(sql)).rows), lightRows),
    yardstick: async () =>
      (await medianOf(5, () => light.all())) +
      (await page.evaluate(
        (at) => app.medianOf(5, async () => (await (await fetch(at)).blob()).text()),
        address,
      )),
  })

  const roundTrip = () => page.evaluate((uri) => app.medianOfHundreds(() => app.files.exists(uri)), documents)
  const full = file.prepare(fullBooks)
  yield compare('50 books with 8 sub-selects each', 2, {
    measured: () =>
      page.evaluate(
        (sql) => app.medianOf(50, async (at) => (await reader.execute(sql, [at * 50])).rows),
        fullBooks,
      ),
    yardstick: async () => (await medianWithPauses(50, (at) => full.all(at * 50))) + (await roundTrip()),
  })

  yield compare('an awaited write', 2, {
    measured: () =>
      page.evaluate(
        (sql) => app.medianOfHundreds((at) => library.execute(sql, [at / 1000, at + 1])),
        oneWrite,
      ),
    yardstick: roundTrip,
  })

  const some = JSON.stringify(booksOf(5000))
  let round = 0
  yield compare('5,000 books imported', 2.5, {
    measured: async () => {
      const prefix = `page${round++}_`
      file.exec(tables(prefix))
      return page.evaluate(
        ([steps, text]) => {
          const books = JSON.parse(text) as unknown[]
          return app.timed(async () => {
            await library.execute('begin immediate')
            for (const sql of steps)
              await library.execute(sql, sql.includes('?') ? [JSON.stringify(books)] : [])
            await library.execute('commit')
          })
        },
        [importSteps(prefix), some] as const,
      )
    },
    yardstick: async () => {
      const prefix = `inside${round}_`
      file.exec(tables(prefix))
      const books = JSON.parse(some) as unknown[]
      return timed(() => importInside(JSON.stringify(books), prefix))
    },
  })
  file.close()
}
