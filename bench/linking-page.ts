import { chunk } from 'es-toolkit/array'
import { range } from 'es-toolkit/math'
import { createBooks, type NewBook } from '#app/database/books/books.ts'
import { db } from '#app/database/handles.ts'
import { addServer } from '../test/small-library.ts'

const SOURCES = ['storyteller_manual', 'audiobookshelf_manual', 'plex_manual'] as const
/** The sources of the works, in turn. 5,000 works make 10,000 books, 8,000 of them in 3,000 groups. */
const PLACES = [[0, 1, 2], [0, 1, 2], [0, 1], [0], [2]]
const WORDS = 'Amber Salt Winter Iron Hidden Last River Crown Garden Letter Tide Glass Harbour Ember Night'
  .concat(' Ferry Lantern Orchard')
  .split(' ')
const word = (at: number) => WORDS[Math.floor(at) % WORDS.length]

/** The first source has ebooks; the others have the same recording, and each spells the title differently. */
function copyOf(work: number, source: number): NewBook {
  const uuid = `${work}-${source}`
  const title = `The ${word(work)} ${word(work / 18)} of ${word(work / 324)}`
  const series = {
    uuid: `series-${work % 1500}`,
    name: `Cycle ${work % 1500}`,
    position: Math.ceil(work / 1500),
  }
  const audiobook = {
    uuid,
    fileSizeBytes: 3e8 + work,
    durationSeconds: 30_000 + work,
    sourceFilename: `${title}.m4b`,
  }
  return {
    book: {
      uuid,
      serverUuid: SOURCES[source],
      serverBookUuid: uuid,
      title: [title, `${title} (Unabridged)`, `${title}: A Novel`][source]!,
      asin: source < 2 && work % 5 < 2 ? `B${String(work).padStart(9, '0')}` : null,
    },
    ...(source ? { audiobook } : { ebook: { uuid, fileSizeBytes: 5e5 + work } }),
    creators: [{ uuid: `author-${work % 1500}`, name: `Writer ${work % 1500}`, role: 'aut' }],
    series: [series],
  }
}

export async function fillWithCopies(works: number): Promise<void> {
  for (const provider of SOURCES) await addServer(provider, provider, { baseUrl: 'http://127.0.0.1:9' })
  const books = range(works).flatMap((work) =>
    PLACES[work % PLACES.length]!.map((source) => copyOf(work, source)),
  )
  for (const batch of chunk(books, 1000)) await createBooks(db, batch)
}
