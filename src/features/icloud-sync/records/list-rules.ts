import { difference, intersection, union } from 'es-toolkit/array'
import { mapValues, omit } from 'es-toolkit/object'
import { isEqual } from 'es-toolkit/predicate'
import { decodeJsonObject } from '#app/database/json-columns.ts'
import type { Bit } from '#app/database/schema.ts'
import { textOrNull } from '#app/lib/json/loose-json.ts'
import type { CloudFields } from '#app/platform/cloud.ts'
import {
  type BookKeyMaps,
  decodeStringArray,
  type EntryKeyMaps,
  numberOf,
  sortedUnion,
} from './pass-helpers.ts'

/** The columns of a list that are synced. */
export type ListSettings = {
  name: string
  shortName: string | null
  icon: string | null
  color: string | null
  sortOrder: number
  manualOrder: number
  showOnHome: Bit
  autoDownload: Bit
  autoDelete: Bit
  autoGenerateNarration: Bit
  autoRemoveCompleted: Bit
}
export type ComparableList = { settings: ListSettings; bookKeys: string[]; updatedAt: number }
/** What the last sync left. */
type SyncedList = { settings?: Partial<ListSettings> | null; bookKeys?: readonly string[] }
export type RemoteList = ComparableList | { deletedAt: number }

/** Returns null for a missing record, and for one without a name. */
export function parseRemoteList(record: CloudFields | null): RemoteList | null {
  if (numberOf(record?.deletedAt) > 0) return { deletedAt: numberOf(record?.deletedAt) }
  if (typeof record?.name !== 'string') return null
  const bit = (value: unknown): Bit => (Number(value) === 1 ? 1 : 0)
  return {
    settings: {
      name: record.name,
      shortName: textOrNull(record.shortName) || null,
      icon: textOrNull(record.icon) || null,
      color: textOrNull(record.color) || null,
      sortOrder: numberOf(record.sortOrder),
      manualOrder: bit(record.manualOrder),
      showOnHome: bit(record.showOnHome ?? 1),
      autoDownload: bit(record.autoDownload),
      autoDelete: bit(record.autoDelete),
      autoGenerateNarration: bit(record.autoGenerateNarration),
      autoRemoveCompleted: bit(record.autoRemoveCompleted),
    },
    bookKeys: decodeStringArray(record.bookKeys),
    updatedAt: numberOf(record.updatedAt),
  }
}

/**
 * A list names one copy of each linked book. For devices that lack it, the record says by its key which other copies the
 * book has.
 */
export type CopyKeys = ReadonlyMap<string, readonly string[]>
export const parseCopyKeys = (stored: unknown): CopyKeys =>
  new Map(
    Object.entries(decodeJsonObject(stored) ?? {}).map(([key, keys]) => [
      key,
      decodeStringArray(JSON.stringify(keys)),
    ]),
  )

/**
 * Returns the other copies of a book: those that are linked here, and those that only other devices see, as the record says
 * or once said.
 */
export const otherCopies = (
  key: string,
  known: readonly CopyKeys[],
  { uuidByKey, keysOfCopies }: Pick<EntryKeyMaps, 'uuidByKey' | 'keysOfCopies'>,
): string[] =>
  sortedUnion(
    keysOfCopies.get(key) ?? [],
    known
      .flatMap((copyKeys) => copyKeys.get(key) ?? [])
      .filter((copy) => !uuidByKey.has(key) || !uuidByKey.has(copy)),
  ).filter((copy) => copy !== key)

/** Returns, by the keys of all copies of the listed books, the one by which the list names the book first. */
export function namesInList(
  listed: readonly string[],
  copiesOf: (key: string) => readonly string[],
): ReadonlyMap<string, string> {
  const names = new Map<string, string>()
  for (const key of listed)
    if (!names.has(key))
      for (const copy of [key, ...copiesOf(key)]) if (!names.has(copy)) names.set(copy, key)
  return names
}

/** Returns the maps of a device for one list, in which every copy of a book has the key that the list has for it. */
export function withNamesInList<Maps extends Pick<BookKeyMaps, 'keyByUuid' | 'uuidByKey'>>(
  maps: Maps,
  names: ReadonlyMap<string, string>,
): Maps {
  if ([...names].every(([copy, name]) => copy === name || !maps.uuidByKey.has(copy))) return maps
  const [keyByUuid, uuidByKey] = [new Map(maps.keyByUuid), new Map(maps.uuidByKey)]
  for (const [uuid, own] of maps.keyByUuid) {
    const name = names.get(own) ?? own
    keyByUuid.set(uuid, name)
    if (!uuidByKey.has(name)) uuidByKey.set(name, uuid)
  }
  return { ...maps, keyByUuid, uuidByKey }
}

export const listToFields = (
  { settings, bookKeys, updatedAt }: ComparableList,
  copyKeys: Record<string, string[]>,
): CloudFields => ({
  ...settings,
  copyKeys: JSON.stringify(copyKeys),
  shortName: settings.shortName ?? '',
  icon: settings.icon ?? '',
  color: settings.color ?? '',
  bookKeys: JSON.stringify(bookKeys),
  updatedAt,
  deletedAt: 0,
})

/**
 * A removal on either side since the last sync wins, and an addition on either side is kept. The order is that of the
 * newer version, unless only the older one has changed it.
 */
function mergeBookKeys(
  older: readonly string[],
  newer: readonly string[],
  synced: readonly string[] = [],
): string[] {
  const isReordered = (keys: readonly string[]) =>
    !isEqual(intersection(keys, synced), intersection(synced, keys))
  const keys = isReordered(older) && !isReordered(newer) ? union(older, newer) : union(newer, older)
  return difference(keys, difference(synced, intersection(older, newer)))
}

/** Keeps the books that only one side knows, such as imported ones, each behind the one that it followed. */
export function mergePendingKeys(
  local: readonly string[],
  pending: readonly string[] = [],
  hasBook: (key: string) => boolean,
): string[] {
  const here = new Set(local)
  const first: string[] = []
  const followers = new Map(local.map((key): [string, string[]] => [key, []]))
  let behind = first
  for (const key of pending) {
    if (here.has(key)) behind = followers.get(key)!
    else if (!hasBook(key)) behind.push(key)
  }
  return [...first, ...[...followers].flatMap(([key, missing]) => [key, ...missing])]
}

function sameListContent(a: ComparableList, b: ComparableList, syncDownloadSettings: boolean): boolean {
  const compared = ({ settings }: ComparableList) =>
    syncDownloadSettings ? settings : omit(settings, ['autoDownload', 'autoDelete'])
  return isEqual(compared(a), compared(b)) && isEqual(a.bookKeys, b.bookKeys)
}

export type ListDecision =
  | { action: 'noop' | 'delete-local' }
  | { action: 'push-tombstone'; deletedAt: number }
  /** `list` is the result for both sides. */
  | { action: 'merge'; list: ComparableList; push: boolean; apply: boolean }

export function reconcileList(
  local: ComparableList | undefined,
  remote: RemoteList | null,
  {
    syncDownloadSettings,
    locallyDeletedAt,
    synced,
  }: { syncDownloadSettings: boolean; locallyDeletedAt?: number; synced: SyncedList },
): ListDecision {
  if (!remote || 'deletedAt' in remote) {
    if (!local)
      return !remote && locallyDeletedAt !== undefined
        ? { action: 'push-tombstone', deletedAt: locallyDeletedAt }
        : { action: 'noop' }
    return remote && local.updatedAt <= remote.deletedAt
      ? { action: 'delete-local' }
      : { action: 'merge', list: local, push: true, apply: false }
  }
  if (locallyDeletedAt !== undefined && locallyDeletedAt >= remote.updatedAt)
    // With equal times, either record could win in the cloud
    return { action: 'push-tombstone', deletedAt: Math.max(locallyDeletedAt, remote.updatedAt + 1) }
  if (!local) return { action: 'merge', list: remote, push: false, apply: true }
  const [older, newer] = local.updatedAt > remote.updatedAt ? [remote, local] : [local, remote]
  const list = {
    // The side that still has the last synced value gives way
    settings: mapValues(newer.settings, (value, name) =>
      value === synced.settings?.[name] ? older.settings[name] : value,
    ) as ListSettings,
    bookKeys: mergeBookKeys(older.bookKeys, newer.bookKeys, synced.bookKeys),
    updatedAt: Math.max(local.updatedAt, remote.updatedAt + 1),
  }
  const push = !sameListContent(list, remote, syncDownloadSettings)
  return {
    action: 'merge',
    list: push ? list : remote,
    push,
    apply: !sameListContent(list, local, syncDownloadSettings),
  }
}
