import { type RawBuilder, type SqlBool, sql } from 'kysely'
import { entryMemberUuids, hasMemberIn } from '#app/database/links/entry-members.ts'
import { STARTED_MIN_PROGRESSION, STARTED_MIN_SECONDS } from '#app/lib/publication/locator-fractions.ts'
import type { Locator } from '#app/lib/publication/locator.ts'

/**
 * Opening a book stores a position near its start. Up to this fraction it doesn't count as progress, until the user
 * stays somewhere.
 */
export const PLACEHOLDER_MAX_PROGRESSION = 0.005

export type EntryPosition = {
  uuid: string
  /** The copy that was read. */
  bookUuid: string
  createdAt: string
  locator: Locator
  /** Milliseconds. */
  timestamp: number
}

/** A place that came to rest counts more than one in passing. */
const place = sql`coalesce(position.settled_locator, position.locator)`
const time = sql<number>`coalesce(position.settled_at, position.timestamp)`
export const progressOf = (locator: RawBuilder<unknown>) =>
  sql<number | null>`iif(json_valid(${locator}), ${locator} ->> '$.locations.totalProgression', null)`

/** Whether a row of `position` says more than that its book was opened. */
export const isRealPosition = sql<SqlBool>`(position.settled_at is not null
  or coalesce(${progressOf(sql`position.locator`)} >= ${sql.lit(PLACEHOLDER_MAX_PROGRESSION)}, true))`

/** The places where any copy of the query's `book` was read. */
const realPositions = () =>
  sql`position where position.book_uuid in ${entryMemberUuids()} and ${isRealPosition}`

export const entryHasPosition = (): RawBuilder<SqlBool> =>
  hasMemberIn(sql`(select book_uuid from position where ${isRealPosition})`)
/** When it was last read, in milliseconds. */
export const entryPositionTimestamp = (): RawBuilder<number | null> =>
  sql`(select max(${time}) from ${realPositions()})`
/** Whether the place was only carried over from a linked copy that was read. */
const isCarried = () => sql`exists (select 1 from position_seed as seed
  where seed.book_uuid = position.book_uuid and seed.settled_at = position.timestamp
    and seed.from_book_uuid in ${entryMemberUuids()})`
/**
 * The place that was read last. Decides as `findLastPlace` does, so that the shelves show where the book will open. From
 * other devices, places come without that mark: a carried one is a millisecond later than the one that was read.
 */
const lastPlace = () =>
  sql`(select position.*, ${isCarried()} as carried from ${realPositions()}) as position
    order by carried, ${time} < max(${time}) over (partition by carried) - 1, position.timestamp limit 1`
/** How far it was read then, 0 to 1. */
export const entryPositionProgress = (): RawBuilder<number | null> =>
  sql`(select ${progressOf(place)} from ${lastPlace()})`
/** Whether it was begun there and not read to its end, as `hasLocatorProgress` and `isBookFinished` say of a loaded book. */
export const entryIsBegun = (): RawBuilder<SqlBool> => {
  const fragment = sql`iif(json_valid(${place}), ${place} ->> '$.locations.fragments[0]', null)`
  return sql`(select coalesce(${progressOf(place)}, 0) < 1
      and (coalesce(${progressOf(place)}, 0) > ${sql.lit(STARTED_MIN_PROGRESSION)}
        or (${fragment} like 't=%' and cast(substr(${fragment}, 3) as real) >= ${sql.lit(STARTED_MIN_SECONDS)}))
    from ${lastPlace()})`
}
export const entryPositionQuery = (): RawBuilder<EntryPosition | null> =>
  sql`(select json_object('uuid', position.uuid, 'bookUuid', position.book_uuid,
      'createdAt', position.created_at, 'locator', ${place}, 'timestamp', ${time})
    from ${lastPlace()})`
