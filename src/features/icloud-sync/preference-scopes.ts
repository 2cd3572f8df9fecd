import { omit, pick } from 'es-toolkit/object'
import { isEqual, isPlainObject } from 'es-toolkit/predicate'
import type { GlobalPreferences } from '#app/core/preferences/default-preferences.ts'
import { recordOf, recordsOf } from '#app/lib/json/loose-json.ts'

export type PreferenceName = keyof GlobalPreferences
type Scope = 'user' | 'deviceType' | 'device'

/**
 * Where each preference is synced: "user" ones are shared by all devices, "deviceType" ones by devices of the same class.
 * "device" ones never leave the device, nor get into backups.
 */
const PREFERENCE_SCOPES: Record<PreferenceName | 'lastRestoreId' | 'orphanedPositionsByKey', Scope> = {
  darkMode: 'user',
  accentColor: 'user',
  appIconSelection: 'user',
  showVoduroUi: 'user',
  narrationMode: 'user',
  zenMode: 'user',
  fennowMode: 'user',
  colorThemes: 'user',
  lightTheme: 'user',
  darkTheme: 'user',
  typography: 'user',
  layout: 'user',
  readaloudColor: 'user',
  customFonts: 'user',
  voduro: 'user',
  haptics: 'user',
  menuHints: 'user',
  showAdvancedSettings: 'user',
  audio: 'user',
  automaticRewind: 'user',
  ttsNarration: 'user',
  dualAudioEnabled: 'user',
  openDownloadedOnTap: 'user',
  readaloudTapOpensIn: 'user',
  linkedReadalong: 'user',
  home: 'user',
  bookCards: 'user',
  tabs: 'user',
  autoDelete: 'user',
  podcasts: 'user',
  startupDestination: 'user',
  network: 'user',
  notifications: 'user',
  metadataBackupSchedule: 'user',
  backupRetention: 'user',
  backupCategories: 'user',
  backupToICloud: 'user',
  icloudBackupRetention: 'user',
  autoLinkBooks: 'user',
  combineVersionsPrompted: 'user',
  askBeforeUnlinking: 'user',
  localLibraryColor: 'user',
  readingGoalMinutes: 'user',

  backupMetadata: 'deviceType',
  backupDownloads: 'deviceType',

  duoVoduroFullWidth: 'device',
  duoChaptersBeside: 'device',
  duoChaptersShown: 'device',
  customThemesLayout: 'device',
  carPlayEbooks: 'device',
  downloadLimit: 'device',
  downloadWhileStreaming: 'device',
  coverCacheLimitMb: 'device',
  openMediaSession: 'device',
  icloudSync: 'device',
  icloudSyncDownloads: 'device',
  serverProgressSync: 'device',
  icloudSyncState: 'device',
  icloudStatusSyncState: 'device',
  icloudServerSyncState: 'device',
  icloudServerAliases: 'device',
  icloudServerTombstones: 'device',
  icloudListTombstones: 'device',
  icloudListPendingKeys: 'device',
  icloudListSyncedKeys: 'device',
  icloudLinkTombstones: 'device',
  icloudLinkPendingKeys: 'device',
  bookLinkMatcherVersion: 'device',
  icloudLinkVetoRemovals: 'device',
  keychainAccessibilityMigrated: 'device',
  readaloudCreateServerUuid: 'device',
  rightToLeftLibraries: 'device',
  devFeaturesEnabled: 'device',
  voduroDiagnostics: 'device',
  stallCapture: 'device',
  logLevel: 'device',
  showMusicServer: 'device',
  showPatreon: 'device',
  showRoyalRoad: 'device',
  showStoryLectern: 'device',
  showOuterCover: 'device',
  serialsCheckInterval: 'device',
  serialsCheckTimes: 'device',
  patreonPaidOnly: 'device',
  musicSource: 'device',
  musicPlexLibrary: 'device',
  musicNormalize: 'device',
  musicDuckMode: 'device',
  musicRouteProfiles: 'device',
  musicRouteCars: 'device',
  musicRouteNotCars: 'device',
  showPatreonMockup: 'device',
  patchNotes: 'device',
  dynamicColor: 'device',
  autoDeleteOnlyCopies: 'device',
  autoDeleteListedImports: 'device',
  icloudRestoredKeys: 'device',
  icloudLinkedKeys: 'device',
  formerServers: 'device',
  // Rows that aren't preferences
  lastRestoreId: 'device',
  orphanedPositionsByKey: 'device',
}
const scopes = new Map<string, Scope>(Object.entries(PREFERENCE_SCOPES))

/** A name from another version of the app counts as synced, so that backups contain it. */
const scopeOf = (name: string): Scope => scopes.get(name) ?? 'user'
export const isSyncablePreference = (name: string): boolean => scopeOf(name) !== 'device'
const namesIn = (wanted: (scope: Scope) => boolean) =>
  [...scopes].flatMap(([name, scope]) => (wanted(scope) ? [name as PreferenceName] : [])).toSorted()
export const syncablePreferenceKeys = (): PreferenceName[] => namesIn((scope) => scope !== 'device')
export const devicePreferenceKeys = (): string[] => namesIn((scope) => scope === 'device')

/** A computer has no device class, so all computers count as one. */
const currentDeviceClass = (): string => 'unknown'

export function preferenceRecordName(name: string, deviceClass = currentDeviceClass()): string | null {
  return { user: `Settings_${name}`, deviceType: `Settings_${name}__${deviceClass}`, device: null }[
    scopeOf(name)
  ]
}

/** Fields that stay on the device although their preference syncs. */
const VOLATILE_SYNC_FIELDS: Record<string, string[]> = { home: ['lastHomeOpenedAt'], typography: ['scale'] }

export const syncableValue = (name: string, value: unknown): unknown =>
  isPlainObject(value) ? omit(value, VOLATILE_SYNC_FIELDS[name] ?? []) : value

export const mergePulledValue = (name: string, pulled: unknown, local: unknown): unknown =>
  isPlainObject(pulled) && isPlainObject(local)
    ? { ...pulled, ...pick(local, VOLATILE_SYNC_FIELDS[name] ?? []) }
    : pulled

type Entry = Record<string, unknown>
/**
 * When an entry of a named list was last changed, or removed (null), by its name. The folder merges them one by one, so
 * that of two devices that change a list at the same time neither loses its entries.
 */
export type ListEdits = Record<string, { entry: Entry | null; updatedAt: number }>

/** Lists in preferences, or in a field of them, and what names their entries. */
const NAMED_LISTS: Partial<Record<PreferenceName, { field?: string; key: string }>> = {
  colorThemes: { key: 'name' },
  customFonts: { key: 'name' },
  ttsNarration: { field: 'soundsLike', key: 'word' },
}
export const hasNamedList = (name: PreferenceName): boolean => name in NAMED_LISTS

const entriesOf = (name: PreferenceName, value: unknown): Entry[] => {
  const { field } = NAMED_LISTS[name]!
  return recordsOf(field ? recordOf(value)[field] : value)
}
/** Returns the value with another list. */
export const withEntries = (name: PreferenceName, value: unknown, entries: Entry[]): unknown => {
  const { field } = NAMED_LISTS[name]!
  return field ? { ...recordOf(value), [field]: entries } : entries
}

type Versions = {
  /** The value that was last synced. Undefined after a restore, which only adds what is missing. */
  base: unknown
  ours: unknown
  theirs: unknown
  edits: ListEdits
}
/**
 * Returns their list with what was changed in it here and elsewhere. An entry that both they and this device have changed
 * stays theirs.
 */
export function joinNamedLists(
  name: PreferenceName,
  { base, ours, theirs, edits }: Versions,
): { entries: Entry[]; edits: ListEdits } {
  const byName = (value: unknown) =>
    new Map(entriesOf(name, value).map((entry) => [String(entry[NAMED_LISTS[name]!.key]), entry]))
  const [own, joined] = [byName(ours), byName(theirs)]
  const all = new Map(Object.entries(edits))
  const apply = (entryName: string, entry: Entry | null) =>
    entry ? joined.set(entryName, entry) : joined.delete(entryName)
  for (const [entryName, { entry }] of all) apply(entryName, entry)
  const before =
    base === undefined ? new Map([...own].filter(([entryName]) => joined.has(entryName))) : byName(base)
  for (const entryName of new Set([...before.keys(), ...own.keys()])) {
    const [was, is] = [before.get(entryName), own.get(entryName)]
    if (isEqual(was, is) || !isEqual(was, joined.get(entryName))) continue
    // Later than the edit that it replaces, even if the clock of that one's device is ahead
    const updatedAt = Math.max(Date.now(), (all.get(entryName)?.updatedAt ?? 0) + 1)
    const edit = { entry: is ?? null, updatedAt }
    all.set(entryName, edit)
    apply(entryName, edit.entry)
  }
  return { entries: [...joined.values()], edits: Object.fromEntries(all) }
}
