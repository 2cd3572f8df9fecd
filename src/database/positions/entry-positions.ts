import { type RawBuilder, type SqlBool, sql } from 'kysely'
import { hasMemberIn, isLinked } from '#app/database/links/entry-members.ts'
import { linkingEnabled } from '#app/database/links/linking-mode.ts'
import {
  STARTED_MIN_PAGES,
  STARTED_MIN_PROGRESSION,
  STARTED_MIN_SECONDS,
} from '#app/lib/publication/locator-fractions.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import { seedSources } from './position-seeds.ts'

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

export const entryHasPosition = (): RawBuilder<SqlBool> =>
  hasMemberIn(sql`(select book_uuid from position where ${isRealPosition})`)
/**
 * Reads a value of the place that was read last, in whichever copy. Most books have no link, and so one place at most:
 * for a read of all entries that is much faster than a look at all copies.
 */
const ofLastPlace = <T>(value: RawBuilder<T>, latest: () => RawBuilder<unknown>): RawBuilder<T | null> => {
  const own = sql<T | null>`(select ${value} from position where position.book_uuid = book.uuid and ${isRealPosition})`
  return linkingEnabled() ? sql`iif(${isLinked}, (select ${value} from ${latest()}), ${own})` : own
}
const placesOfCopies = sql`book_link own join book_link link on link.group_uuid = own.group_uuid
  join position on position.book_uuid = link.book_uuid where own.book_uuid = book.uuid and ${isRealPosition}`
/** When it was last read, in milliseconds. */
export const entryPositionTimestamp = (): RawBuilder<number | null> =>
  ofLastPlace(time, () => sql`${placesOfCopies} order by ${time} desc limit 1`)
/** Whether the place was only carried over from a linked copy that was read. */
const isCarried = () => sql`exists (select 1 from position_seed as seed
  where seed.book_uuid = position.book_uuid and seed.settled_at = position.timestamp
    and seed.from_book_uuid in ${seedSources})`
/**
 * The place that was read last. Decides as `findLastPlace` does, so that the shelves show where the book will open. From
 * other devices, places come without that mark: a carried one is a millisecond later than the one that was read.
 */
const lastPlace = () =>
  sql`(select position.*, ${isCarried()} as carried from ${placesOfCopies}) as position
    order by carried, ${time} < max(${time}) over (partition by carried) - 1, position.timestamp limit 1`
/** How far it was read then, 0 to 1. */
export const entryPositionProgress = (): RawBuilder<number | null> =>
  ofLastPlace(progressOf(place), lastPlace)
/** Whether it was begun there and not read to its end, as `hasLocatorProgress` and `isBookFinished` say of a loaded book. */
export const entryIsBegun = (): RawBuilder<SqlBool> => {
  const progress = sql`coalesce(${place} ->> '$.locations.totalProgression', 0)`
  const fragment = sql`${place} ->> '$.locations.fragments[0]'`
  const isBegun = sql<SqlBool>`iif(json_valid(${place}), ${progress} < 1
    and (${progress} > ${sql.lit(STARTED_MIN_PROGRESSION)}
      or ${place} ->> '$.locations.position' > ${sql.lit(STARTED_MIN_PAGES)}
      or (${fragment} like 't=%' and cast(substr(${fragment}, 3) as real) >= ${sql.lit(STARTED_MIN_SECONDS)})), false)`
  const someCopy = (condition: RawBuilder<SqlBool>) =>
    hasMemberIn(sql`(select book_uuid from position where ${isRealPosition} and ${condition})`)
  // Copies seldom disagree, and `lastPlace` takes long to say which of them counts
  return sql`(${someCopy(isBegun)} and (not ${someCopy(sql`${isBegun} is not true`)} or (select ${isBegun} from ${lastPlace()})))`
}
export const entryPositionQuery = (): RawBuilder<EntryPosition | null> =>
  ofLastPlace(
    sql<EntryPosition>`json_object('uuid', position.uuid, 'bookUuid', position.book_uuid,
      'createdAt', position.created_at, 'locator', ${place}, 'timestamp', ${time})`,
    lastPlace,
  )
