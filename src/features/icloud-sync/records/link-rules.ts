import { isEqual, isPlainObject } from 'es-toolkit/predicate'
import type { BookFormat } from '#app/database/schema.ts'
import { textOrNull } from '#app/lib/loose-json.ts'
import { decodeEntries, decodeStringArray, numberOf, sortedUnion } from './pass-helpers.ts'

/** For each format, the copy that the user prefers. */
export type Choices = Partial<Record<BookFormat, string>>
export type SyncedLinkGroup = {
  bookKeys: string[]
  pinnedBookKey: string | null
  chosen?: Choices
  origin: 'manual' | 'derived'
  updatedAt: number
}
export type LinkRecordEntry = SyncedLinkGroup | { deletedAt: number }
export type VetoEntry = { active: boolean; timestamp: number }

export const LINK_FORMATS = ['ebook', 'audiobook', 'readaloud'] as const
/** Always in the order of the formats, so that equal choices have equal texts. */
export const choicesOf = (choose: (format: BookFormat) => string | null | undefined): Choices =>
  Object.fromEntries(LINK_FORMATS.flatMap((format) => (choose(format) ? [[format, choose(format)]] : [])))

export const decodeLinkGroups = (field: unknown) =>
  decodeEntries<LinkRecordEntry>(
    field,
    ({ deletedAt, bookKeys: keys, pinnedBookKey, chosen, origin, updatedAt }) => {
      if (numberOf(deletedAt) > 0) return { deletedAt: numberOf(deletedAt) }
      const bookKeys = sortedUnion(Array.isArray(keys) ? decodeStringArray(keys) : [])
      if (bookKeys.length < 2) return null
      return {
        bookKeys,
        pinnedBookKey: textOrNull(pinnedBookKey),
        ...(isPlainObject(chosen) && { chosen: choicesOf((format) => textOrNull(chosen[format])) }),
        origin: origin === 'derived' ? 'derived' : 'manual',
        updatedAt: numberOf(updatedAt),
      }
    },
  )

export const decodeVetoes = (field: unknown) =>
  decodeEntries<VetoEntry>(field, ({ active, timestamp }) => ({
    active: active !== false,
    timestamp: numberOf(timestamp),
  }))

const contentOf = ({ bookKeys, pinnedBookKey, chosen = {}, origin }: SyncedLinkGroup) => [
  bookKeys,
  pinnedBookKey,
  chosen,
  origin,
]
export const sameGroupContent = (a: SyncedLinkGroup, b: SyncedLinkGroup): boolean =>
  isEqual(contentOf(a), contentOf(b))

export type LinkGroupAction = 'noop' | 'push' | 'pull' | 'delete-local' | 'push-tombstone'

/** `unlinkedAt` is when the user dissolved the group on this device. */
export function reconcileLinkGroup(
  local: SyncedLinkGroup | undefined,
  remote: LinkRecordEntry | undefined,
  unlinkedAt: number | undefined,
): LinkGroupAction {
  if (!remote) {
    if (unlinkedAt !== undefined) return 'push-tombstone'
    return local ? 'push' : 'noop'
  }
  if ('deletedAt' in remote) {
    if (!local) return 'noop'
    return local.updatedAt > remote.deletedAt ? 'push' : 'delete-local'
  }
  if (unlinkedAt !== undefined) return unlinkedAt >= remote.updatedAt ? 'push-tombstone' : 'pull'
  if (!local) return 'pull'
  if (local.updatedAt === remote.updatedAt || sameGroupContent(local, remote)) return 'noop'
  return local.updatedAt > remote.updatedAt ? 'push' : 'pull'
}

/** `rows` and `removals` hold, by pair key, when this device made or removed a veto. The later word counts; on a tie, this device's. */
export function reconcileVetoes(
  rows: ReadonlyMap<string, number>,
  removals: ReadonlyMap<string, number>,
  remote: ReadonlyMap<string, VetoEntry>,
) {
  const record = new Map(remote)
  for (const key of sortedUnion(rows.keys(), removals.keys())) {
    const [madeAt = -1, removedAt = -1] = [rows.get(key), removals.get(key)]
    const timestamp = Math.max(madeAt, removedAt)
    if (timestamp >= (remote.get(key)?.timestamp ?? 0))
      record.set(key, { active: madeAt >= removedAt, timestamp })
  }
  const pulled = [...record].filter(([key, entry]) => entry === remote.get(key))
  return {
    record,
    applyActive: pulled.filter(([key, { active }]) => active && !rows.has(key)),
    applyRemoved: pulled.filter(([key, { active }]) => !active && rows.has(key)).map(([key]) => key),
  }
}
