import { type RawBuilder, sql } from 'kysely'
import { db } from '../handles.ts'
import { listed } from '../value-list.ts'

/** How long the tracks of a stored manifest last together, in seconds. Null when it doesn't say. */
export const secondsOfTracks = (manifest: RawBuilder<unknown>): RawBuilder<number | null> =>
  sql`(select sum(track.value ->> 'duration')
    from json_each(iif(json_valid(${manifest}), ${manifest}, '{}'), '$.readingOrder') track
    where track.type = 'object')`

/** In whole seconds. Books without audio are left out. */
export async function getListeningSecondsByUuids(bookUuids: readonly string[]): Promise<Map<string, number>> {
  if (!bookUuids.length) return new Map()
  const books = await db
    .selectFrom('book')
    .leftJoin('readaloud', 'readaloud.bookUuid', 'book.uuid')
    .leftJoin('audiobook', 'audiobook.bookUuid', 'book.uuid')
    .select([
      'book.uuid',
      secondsOfTracks(sql`coalesce(readaloud.audio_manifest, audiobook.manifest)`).as('seconds'),
    ])
    .where('book.uuid', 'in', listed(bookUuids))
    .execute()
  return new Map(
    books.flatMap(({ uuid, seconds }) => (seconds && seconds > 0 ? [[uuid, Math.round(seconds)]] : [])),
  )
}
