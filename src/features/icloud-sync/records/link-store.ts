import { sql } from 'kysely'
import { BOOK_FORMATS } from '#app/database/book-formats.ts'
import { logSkippedWrite } from '#app/database/guarded-writes.ts'
import { db } from '#app/database/handles.ts'
import { insertRows, orSkip } from '#app/database/insert-rows.ts'
import { bookKeySql, linkKeySql } from '#app/database/links/book-keys.ts'
import { splitVetoPairKey, vetoPairKey } from '#app/database/links/link-plans.ts'
import { partCopies } from '#app/database/links/parted-copies.ts'
import { electPrimary, selfHealGroups } from '#app/database/links/primary-election.ts'
import { revertUnsettledMoves } from '#app/database/positions/positions.ts'
import { withPreference } from '#app/database/servers/preferred-formats.ts'
import { parseDbTimestamp } from '#app/database/timestamps.ts'
import { updateRows } from '#app/database/update-rows.ts'
import { randomUUID } from '#app/platform/random.ts'
import type { Choices } from './link-rules.ts'

/* Writes links from the cloud record. Unlike the user's own changes, they aren't pushed. */

export type SyncableGroup = Awaited<ReturnType<typeof listSyncableGroups>>[number]

/** Returns the groups that the user made. Automatic links aren't synced, because each device makes its own. */
export async function listSyncableGroups() {
  const rows = await db
    .selectFrom('bookGroup')
    .innerJoin('bookLink', 'bookLink.groupUuid', 'bookGroup.uuid')
    .leftJoin('book', 'book.uuid', 'bookLink.bookUuid')
    .select([
      'bookLink.groupUuid',
      'pinnedPrimaryBookUuid',
      'bookGroup.updatedAt',
      'bookLink.bookUuid',
      'bookLink.origin',
      'bookLink.preferredFormats',
      sql<string | null>`coalesce(${bookKeySql}, book_link.book_key)`.as('bookKey'),
    ])
    .execute()
  return [...Map.groupBy(rows, ({ groupUuid }) => groupUuid)].flatMap(([uuid, members]) => {
    const origin = (['manual', 'derived'] as const).find((each) =>
      members.some((member) => member.origin === each),
    )
    const { pinnedPrimaryBookUuid, updatedAt } = members[0]!
    return origin
      ? { uuid, origin, pinnedPrimaryBookUuid, updatedAt: parseDbTimestamp(updatedAt), members }
      : []
  })
}

/** Returns the time of each veto, by pair key. */
export async function listVetoRows(): Promise<Map<string, number>> {
  const rows = await db.selectFrom('bookLinkVeto').select(['bookKeyA', 'bookKeyB', 'createdAt']).execute()
  return new Map(
    rows.map(({ bookKeyA, bookKeyB, createdAt }) => [
      vetoPairKey(bookKeyA, bookKeyB),
      parseDbTimestamp(createdAt),
    ]),
  )
}

type RemoteChoices = {
  groupUuid: string
  pinnedUuid: string | null
  /** If missing, the members keep their preferred formats in this group. */
  chosenUuids?: Choices
}
/**
 * For the only copy of a group that is on this device now. Otherwise all devices would lose the choices when it is linked
 * with another one here.
 */
export async function applyChoicesOfOnlyCopy(
  bookUuid: string,
  { groupUuid, pinnedUuid, chosenUuids }: RemoteChoices,
): Promise<void> {
  const isPinned = pinnedUuid === bookUuid
  await db
    .updateTable('bookGroup')
    .set({ pinnedPrimaryBookUuid: isPinned ? bookUuid : null })
    .where('uuid', '=', groupUuid)
    .where('pinnedPrimaryBookUuid', isPinned ? 'is not' : 'is', bookUuid)
    .execute()
  if (!chosenUuids) return
  const links = await db
    .selectFrom('bookLink')
    .select(['uuid', 'bookUuid', 'preferredFormats'])
    .where('groupUuid', '=', groupUuid)
    .execute()
  for (const link of links) {
    const isOwn = link.bookUuid === bookUuid
    const preferredFormats = BOOK_FORMATS.reduce((formats, format) => {
      const isChosen = chosenUuids[format] === bookUuid
      // What was chosen among the others is known once they are back
      return isOwn || isChosen ? withPreference(formats, format, isOwn && isChosen) : formats
    }, link.preferredFormats)
    if (preferredFormats !== link.preferredFormats)
      await db.updateTable('bookLink').set({ preferredFormats }).where('uuid', '=', link.uuid).execute()
  }
}

type RemoteGroupRequest = RemoteChoices & {
  memberUuids: readonly string[]
  origin: 'manual' | 'derived'
}

/** Returns false when there was nothing to write. */
export async function applyRemoteGroup({
  groupUuid,
  memberUuids,
  pinnedUuid,
  origin,
  chosenUuids,
}: RemoteGroupRequest): Promise<boolean> {
  const members = [...new Set(memberUuids)]
  if (members.length < 2) return false
  const removed = await db.transaction().execute(async (transaction) => {
    const group = await transaction
      .selectFrom('bookGroup')
      .selectAll()
      .where('uuid', '=', groupUuid)
      .executeTakeFirst()
    const links = await transaction
      .selectFrom('bookLink')
      .selectAll()
      .where('groupUuid', '=', groupUuid)
      .execute()
    const preferredOf = (bookUuid: string) =>
      (chosenUuids
        ? BOOK_FORMATS.filter((format) => chosenUuids[format] === bookUuid).join(',')
        : links.find((link) => link.bookUuid === bookUuid)?.preferredFormats) || null
    const inPlace =
      group?.pinnedPrimaryBookUuid === pinnedUuid &&
      links.length === members.length &&
      links.every(
        (link) =>
          members.includes(link.bookUuid) &&
          link.origin === origin &&
          link.preferredFormats === preferredOf(link.bookUuid),
      )
    if (inPlace) return null

    const before = links.map(({ bookUuid }) => bookUuid)
    const unlinked = before.filter((bookUuid) => !members.includes(bookUuid))
    for (const bookUuid of unlinked) await partCopies(transaction, [bookUuid], before)
    const now = new Date().toISOString()
    const columns = { pinnedPrimaryBookUuid: pinnedUuid, updatedAt: now }
    await transaction
      .insertInto('bookGroup')
      .values({ uuid: groupUuid, createdAt: now, ...columns })
      .onConflict((conflict) => conflict.column('uuid').doUpdateSet(columns))
      .execute()
    await transaction
      .deleteFrom('bookLink')
      .where((where) => where('bookUuid', 'in', members).or('groupUuid', '=', groupUuid))
      .execute()
    const books = await transaction
      .selectFrom('book')
      .select(['uuid', linkKeySql.as('bookKey')])
      .where('uuid', 'in', members)
      .execute()
    if (books.length < members.length) logSkippedWrite('applyRemoteGroup link', 'book')
    const rows = books.map(({ uuid: bookUuid, bookKey }) => ({
      uuid: randomUUID(),
      groupUuid,
      bookUuid,
      bookKey,
      origin,
      reason: 'Linked on another device',
      createdAt: now,
      preferredFormats: preferredOf(bookUuid),
    }))
    await insertRows(transaction, 'bookLink', rows)
    return unlinked
  })
  if (!removed) return false
  await revertUnsettledMoves(removed)
  // A group that lost members may have too few left
  await selfHealGroups()
  await electPrimary(groupUuid)
  return true
}

async function membersOf(groupUuid: string): Promise<string[]> {
  const links = await db
    .selectFrom('bookLink')
    .select('bookUuid')
    .where('groupUuid', '=', groupUuid)
    .execute()
  return links.map(({ bookUuid }) => bookUuid)
}

/** Unlinks some copies of a group. Returns whether there were any. */
export async function removeFromGroup(
  groupUuid: string,
  isTakenOut: (bookUuid: string) => boolean,
): Promise<boolean> {
  const members = await membersOf(groupUuid)
  const removed = members.filter(isTakenOut)
  if (!removed.length) return false
  for (const bookUuid of removed) await partCopies(db, [bookUuid], members)
  await db.deleteFrom('bookLink').where('bookUuid', 'in', removed).execute()
  await revertUnsettledMoves(removed)
  await selfHealGroups()
  await electPrimary(groupUuid)
  return true
}

export async function deleteGroup(groupUuid: string): Promise<void> {
  const members = await membersOf(groupUuid)
  for (const bookUuid of members.slice(1)) await partCopies(db, [bookUuid], members)
  await db.deleteFrom('bookGroup').where('uuid', '=', groupUuid).execute()
  await revertUnsettledMoves(members)
}

/** Limits the time, because one from a record can exceed the range of a date. */
const isoTime = (at: number) => new Date(Math.min(Math.max(at, 0), 8.64e15)).toISOString()

export async function setGroupUpdatedAt(groupUuid: string, at: number): Promise<void> {
  await updateRows(db, 'bookGroup', { uuid: groupUuid }, { updatedAt: isoTime(at) })
}

export async function applyVetoByPairKey(pairKey: string, at: number): Promise<void> {
  const pair = splitVetoPairKey(pairKey)
  if (!pair) return
  const [bookKeyA, bookKeyB] = pair
  await insertRows(
    db,
    'bookLinkVeto',
    [
      {
        uuid: randomUUID(),
        bookKeyA,
        bookKeyB,
        reason: 'Unlinked on another device',
        createdAt: isoTime(at),
      },
    ],
    orSkip,
  )
}
