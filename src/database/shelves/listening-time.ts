import { type RawBuilder, sql } from 'kysely'
import { bookOrbitLibraryVisible } from '#app/database/entries/bookorbit-libraries.ts'
import { libraryBooks } from '#app/database/entries/library-entries.ts'
import { db } from '#app/database/handles.ts'
import { valueList } from '#app/database/value-list.ts'

/** The length of a stored manifest's tracks in seconds. Null when it doesn't state it. */
export const secondsOfTracks = (manifest: RawBuilder<unknown>): RawBuilder<number | null> =>
  sql`(select sum(track.value ->> 'duration')
    from json_each(iif(json_valid(${manifest}), ${manifest}, '{}'), '$.readingOrder') track
    where track.type = 'object')`

const secondsOfBook = secondsOfTracks(sql`coalesce(readaloud.audio_manifest, audiobook.manifest)`)

/** The length of all audio in the library, counting every copy. */
export async function getLibraryListeningSeconds(): Promise<number> {
  const { seconds } = await libraryBooks({ includeHiddenShows: true })
    .leftJoin('readaloud', 'readaloud.bookUuid', 'book.uuid')
    .leftJoin('audiobook', 'audiobook.bookUuid', 'book.uuid')
    .select(({ fn }) => fn.sum<number | null>(secondsOfBook).as('seconds'))
    .where(bookOrbitLibraryVisible('book'))
    .executeTakeFirstOrThrow()
  return seconds ?? 0
}

/** In whole seconds. Books without audio are left out. */
export async function getListeningSecondsByUuids(bookUuids: readonly string[]): Promise<Map<string, number>> {
  if (!bookUuids.length) return new Map()
  const books = await db
    .selectFrom('book')
    .leftJoin('readaloud', 'readaloud.bookUuid', 'book.uuid')
    .leftJoin('audiobook', 'audiobook.bookUuid', 'book.uuid')
    .select(['book.uuid', secondsOfBook.as('seconds')])
    .where('book.uuid', 'in', valueList(bookUuids))
    .execute()
  return new Map(
    books.flatMap(({ uuid, seconds }) => (seconds && seconds > 0 ? [[uuid, Math.round(seconds)]] : [])),
  )
}
