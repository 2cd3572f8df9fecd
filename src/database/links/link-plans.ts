import type { BookKey } from './book-keys.ts'

/* The decisions of book linking that need no database. */

/** Two keys that must not be linked automatically, the smaller first by code units. */
export type VetoPair = [BookKey, BookKey]
export const vetoPair = (a: BookKey, b: BookKey): VetoPair => (a < b ? [a, b] : [b, a])
export const vetoPairKey = (a: BookKey, b: BookKey): string => vetoPair(a, b).join('\t')
export function splitVetoPairKey(key: string): VetoPair | null {
  const tab = key.indexOf('\t')
  return tab <= 0 || tab === key.length - 1 ? null : [key.slice(0, tab), key.slice(tab + 1)]
}

export type PlanMember = { uuid: string; bookKey: BookKey | null; formerServer?: string | null }
export type LinkCandidate = PlanMember & { groupUuid: string | null }
export type LinkPlan = {
  /** Null: a new group is needed. */
  targetGroupUuid: string | null
  absorbGroupUuids: string[]
  newMemberUuids: string[]
  vetoedPairs: VetoPair[]
  /** The copies belong to two accounts of one server, so their places have nothing to do with each other. */
  joinsTwoPeople: boolean
}

/** Takes the uuids of two servers, also of removed ones. */
export type PeopleTest = (a: string | null, b: string | null) => boolean

const keysOf = (members: Iterable<PlanMember>) => [...members].flatMap(({ bookKey }) => bookKey ?? [])

export function planLink(request: {
  candidates: readonly LinkCandidate[]
  groupMembers: ReadonlyMap<string, readonly PlanMember[]>
  /** Oldest first: the oldest group absorbs the others. */
  groupOrder: readonly string[]
  vetoedPairKeys: ReadonlySet<string>
  areTwoPeople?: PeopleTest
}): LinkPlan {
  const { candidates, groupMembers, groupOrder, vetoedPairKeys, areTwoPeople = () => false } = request
  const groups = groupOrder.filter((group) => candidates.some(({ groupUuid }) => groupUuid === group))
  const members = [...candidates, ...groups.flatMap((group) => groupMembers.get(group) ?? [])]
  const keys = keysOf(new Map(members.map((member) => [member.uuid, member])).values())
  // What is in one group already stays there
  const parts = new Set(
    candidates.map((candidate) => groupMembers.get(candidate.groupUuid ?? '') ?? [candidate]),
  )
  return {
    targetGroupUuid: groups[0] ?? null,
    absorbGroupUuids: groups.slice(1),
    newMemberUuids: candidates.filter(({ groupUuid }) => !groupUuid).map(({ uuid }) => uuid),
    vetoedPairs: keys.flatMap((key, at) =>
      keys
        .slice(at + 1)
        .filter((other) => vetoedPairKeys.has(vetoPairKey(key, other)))
        .map((other) => vetoPair(key, other)),
    ),
    joinsTwoPeople: [...parts].some((part, at) =>
      [...parts]
        .slice(at + 1)
        .flat()
        .some((b) => part.some((a) => areTwoPeople(a.formerServer ?? null, b.formerServer ?? null))),
    ),
  }
}

export type UnlinkPlan = { dissolve: boolean; vetoes: VetoPair[]; reElect: boolean }
export function planUnlink(request: {
  leaving: PlanMember
  members: readonly PlanMember[]
  primaryUuid: string | null
  writeVetoes: boolean
}): UnlinkPlan {
  const {
    leaving: { uuid, bookKey },
    members,
    primaryUuid,
    writeVetoes,
  } = request
  const remaining = members.filter((member) => member.uuid !== uuid)
  return {
    dissolve: remaining.length < 2,
    vetoes: writeVetoes && bookKey !== null ? keysOf(remaining).map((key) => vetoPair(bookKey, key)) : [],
    reElect: Boolean(primaryUuid) && primaryUuid === uuid,
  }
}

/** The automatic members that today's rules no longer join to the group's main part. A person's links never split. */
export function planAutoGroupSplit<Member extends { uuid: string }>(request: {
  members: readonly Member[]
  autoUuids: ReadonlySet<string>
  primaryUuid: string | null
  links: (a: Member, b: Member) => boolean
  /** Returns whether the user keeps two copies apart. No third copy may join them either. */
  keptApart?: (a: Member, b: Member) => boolean
}): string[] {
  const { members, autoUuids, primaryUuid, links, keptApart = () => false } = request
  const isAuto = (uuid: string) => autoUuids.has(uuid)
  // A disjoint-set forest in which all members linked by a person start under the first of them
  const anchor = members.findIndex(({ uuid }) => !isAuto(uuid))
  const parents = members.map(({ uuid }, at) => (isAuto(uuid) ? at : anchor))
  const rootOf = (at: number): number => (parents[at] === at ? at : (parents[at] = rootOf(parents[at]!)))
  const partOf = (at: number) => members.filter((_, other) => rootOf(other) === rootOf(at))
  const mayJoin = (i: number, j: number) => !partOf(i).some((a) => partOf(j).some((b) => keptApart(a, b)))
  for (const [i, member] of members.entries())
    for (let j = i + 1; j < members.length; j++)
      if (rootOf(i) !== rootOf(j) && links(member, members[j]!) && mayJoin(i, j))
        parents[rootOf(j)] = rootOf(i)

  const parts = Map.groupBy(
    members.map(({ uuid }) => uuid),
    (_, at) => rootOf(at),
  )
  const linkedByPerson = members.filter(({ uuid }) => !isAuto(uuid))
  // Those that a person linked never leave, so the others must
  const mustLeave = (part: string[]) =>
    part.every(isAuto) &&
    members.some((a) => part.includes(a.uuid) && linkedByPerson.some((b) => keptApart(a, b)))
  const weight = (part: string[]) =>
    mustLeave(part) ? -1 : (part.some((uuid) => uuid === primaryUuid) ? 2 : 0) + (part.every(isAuto) ? 0 : 1)
  const smallest = (part: string[]) => part.reduce((a, b) => (a < b ? a : b))
  return [...parts.values()]
    .toSorted((a, b) => weight(b) - weight(a) || b.length - a.length || (smallest(a) < smallest(b) ? -1 : 1))
    .slice(1)
    .flat()
    .filter(isAuto)
}
