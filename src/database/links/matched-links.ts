import { compact } from 'es-toolkit/array'
import { type Kysely, sql } from 'kysely'
import { db } from '#app/database/handles.ts'
import { insertRows } from '#app/database/insert-rows.ts'
import type { Database } from '#app/database/schema.ts'
import { openPeopleTest } from '#app/database/servers/server-identity.ts'
import { markFilesShelfDirty } from '#app/database/storage/files-shelf-marks.ts'
import { valueList } from '#app/database/value-list.ts'
import { randomUUID } from '#app/platform/random.ts'
import { absentMembers, absorbGroups, keyedBooks } from './link-groups.ts'
import { type LinkCandidate, type PeopleTest, planLink } from './link-plans.ts'
import { listVetoPairKeys } from './link-vetoes.ts'
import { electPrimaries } from './primary-election.ts'

/* Links pairs that the matcher found, in one transaction: there can be thousands. */

export type MatchedPair = {
  uuids: [string, string]
  /** The titles that were compared. Books that were renamed since then aren't linked. */
  titles?: [string, string]
  reason: string
  confidence: number
  /** The evidence is strong enough to join two groups. */
  mayMerge: boolean
}
export type MatchedLinks = { linked: number; vetoed: number; gone: number; affected: string[] }

/** As much of a title as the matcher reads: longer ones would take seconds to compare. */
export const comparedTitle = sql<string>`substr(book.title, 1, 500)`

/** Absent copies have no title. */
type Member = LinkCandidate & { title?: string }
type TitleTest = (a: string, b: string) => boolean
type Group = { uuid: string; members: Member[]; personLinked: boolean; isStored: boolean }

/** The books, with their groups (oldest first) and all members of those. */
async function readEntries(handle: Kysely<Database>, bookUuids: string[]) {
  const asked = valueList(bookUuids)
  const theirGroups = sql<string>`(select group_uuid from book_link where book_uuid in ${asked})`
  const stored = await handle
    .selectFrom('bookGroup')
    .select([
      'uuid',
      sql<number>`exists (select 1 from book_link where group_uuid = book_group.uuid and origin != 'auto')`.as(
        'personLinked',
      ),
    ])
    .where('uuid', 'in', theirGroups)
    .orderBy('createdAt')
    .orderBy('uuid')
    .execute()
  const books: (Member & { title: string })[] = await keyedBooks(handle)
    .select(comparedTitle.as('title'))
    .where(
      'book.uuid',
      'in',
      sql<string>`(select member_uuid from book_entry_member where book_uuid in ${asked})`,
    )
    .execute()
  const members = Map.groupBy(
    [...books, ...(await absentMembers(handle, theirGroups).execute())],
    ({ groupUuid }) => groupUuid,
  )
  const groups = stored.map(({ uuid, personLinked }): [string, Group] => [
    uuid,
    { uuid, members: members.get(uuid) ?? [], personLinked: !!personLinked, isStored: true },
  ])
  return { books: new Map(books.map((book) => [book.uuid, book])), groups: new Map(groups) }
}

/** Applies the pairs, one after another, to the entries in memory. */
function joinPairs(
  pairs: readonly MatchedPair[],
  { books, groups }: Awaited<ReturnType<typeof readEntries>>,
  vetoedPairKeys: ReadonlySet<string>,
  areTwoPeople: PeopleTest,
  areOtherVolumes: TitleTest,
) {
  const outcome: MatchedLinks = { linked: 0, vetoed: 0, gone: 0, affected: [] }
  const newLinks: { book: LinkCandidate; reason: string; confidence: number }[] = []
  const merges: { target: string; absorbed: string }[] = []
  for (const { uuids, titles, reason, confidence, mayMerge } of pairs) {
    const candidates: Member[] = compact(uuids.map((uuid) => books.get(uuid))).filter(
      ({ title }, at) => !titles || title === titles[at],
    )
    if (candidates.length < 2) {
      outcome.gone++
      continue
    }
    const own = candidates.flatMap(({ groupUuid }) => groups.get(groupUuid ?? '') ?? [])
    const isMerge = own.length === 2
    if (isMerge && (own[0] === own[1] || !mayMerge || own.every((group) => group.personLinked))) continue
    // Both halves of a recording can match the whole book
    const [ones, others] = candidates.map((book) => groups.get(book.groupUuid ?? '')?.members ?? [book])
    const areApart = (a: Member, b: Member) => !!a.title && !!b.title && areOtherVolumes(a.title, b.title)
    if (own.length && ones!.some((a) => others!.some((b) => areApart(a, b)))) continue
    const plan = planLink({
      candidates,
      groupMembers: new Map(own.map(({ uuid, members }) => [uuid, members])),
      groupOrder: isMerge ? [...groups.keys()] : own.map(({ uuid }) => uuid),
      vetoedPairKeys,
      areTwoPeople,
    })
    if (plan.vetoedPairs.length || plan.joinsTwoPeople) {
      outcome.vetoed++
      continue
    }
    const uuid = plan.targetGroupUuid ?? randomUUID()
    const target = groups.get(uuid) ?? { uuid, members: [], personLinked: false, isStored: false }
    groups.set(uuid, target)
    const joining = candidates.filter(({ groupUuid }) => !groupUuid)
    newLinks.push(...joining.map((book) => ({ book, reason, confidence })))
    for (const absorbed of own.filter((group) => group !== target)) {
      joining.push(...absorbed.members)
      target.personLinked ||= absorbed.personLinked
      groups.delete(absorbed.uuid)
      if (absorbed.isStored) merges.push({ target: uuid, absorbed: absorbed.uuid })
    }
    for (const book of joining) book.groupUuid = uuid
    target.members.push(...joining)
    outcome.affected.push(...(isMerge ? target.members : candidates).map((book) => book.uuid))
    outcome.linked++
  }
  return { outcome, newLinks, merges }
}

/**
 * Links the matcher's pairs, all in one transaction. Skips a pair that would join copies that the user keeps apart, two
 * groups on weak evidence, two groups that the user made, or two volumes of one book.
 */
export async function linkMatchedPairs(
  pairs: readonly MatchedPair[],
  areOtherVolumes: TitleTest = () => false,
): Promise<MatchedLinks> {
  const areTwoPeople = await openPeopleTest()
  const result = await db.transaction().execute(async (transaction) => {
    const entries = await readEntries(
      transaction,
      pairs.flatMap(({ uuids }) => uuids),
    )
    const { outcome, newLinks, merges } = joinPairs(
      pairs,
      entries,
      await listVetoPairKeys(transaction),
      areTwoPeople,
      areOtherVolumes,
    )
    const createdAt = new Date().toISOString()
    const newGroups = [...entries.groups.values()].filter(({ isStored }) => !isStored)
    await insertRows(
      transaction,
      'bookGroup',
      newGroups.map(({ uuid }) => ({ uuid, createdAt, updatedAt: createdAt })),
    )
    for (const { target, absorbed } of merges) await absorbGroups(transaction, target, [absorbed])
    await insertRows(
      transaction,
      'bookLink',
      newLinks.map(({ book, reason, confidence }) => ({
        uuid: randomUUID(),
        groupUuid: book.groupUuid!,
        bookUuid: book.uuid,
        bookKey: book.bookKey,
        origin: 'auto',
        reason,
        confidence,
        createdAt,
      })),
    )
    await electPrimaries(
      outcome.affected.flatMap((uuid) => entries.books.get(uuid)?.groupUuid ?? []),
      transaction,
    )
    return outcome
  })
  if (result.linked) markFilesShelfDirty()
  return result
}
