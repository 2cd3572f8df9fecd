import { omit, pick } from 'es-toolkit/object'
import { isPlainObject } from 'es-toolkit/predicate'
import type { GlobalPreferences } from '#app/core/preferences/default-preferences.ts'

export type PreferenceName = keyof GlobalPreferences

const USER_PREFERENCES: readonly PreferenceName[] = [
  'darkMode',
  'accentColor',
  'appIconSelection',
  'showVoduroUi',
  'narrationMode',
  'zenMode',
  'fennowMode',
  'colorThemes',
  'lightTheme',
  'darkTheme',
  'typography',
  'layout',
  'readaloudColor',
  'customFonts',
  'voduro',
  'haptics',
  'menuHints',
  'showAdvancedSettings',
  'audio',
  'automaticRewind',
  'ttsNarration',
  'dualAudioEnabled',
  'openDownloadedOnTap',
  'readaloudTapOpensIn',
  'linkedReadalong',
  'home',
  'bookCards',
  'tabs',
  'autoDelete',
  'podcasts',
  'startupDestination',
  'network',
  'notifications',
  'metadataBackupSchedule',
  'backupRetention',
  'backupCategories',
  'backupToICloud',
  'icloudBackupRetention',
  'autoLinkBooks',
  'combineVersionsPrompted',
  'askBeforeUnlinking',
  'localLibraryColor',
  'readingGoalMinutes',
]
const DEVICE_TYPE_PREFERENCES: readonly PreferenceName[] = ['backupMetadata', 'backupDownloads']

/**
 * "user" preferences are shared by all devices, "deviceType" ones by devices of the same class. All others never leave
 * the "device".
 */
function scopeOf(name: string): 'user' | 'deviceType' | 'device' {
  if (USER_PREFERENCES.some((each) => each === name)) return 'user'
  return DEVICE_TYPE_PREFERENCES.some((each) => each === name) ? 'deviceType' : 'device'
}
export const isSyncablePreference = (name: string): boolean => scopeOf(name) !== 'device'
export const syncablePreferenceKeys = (): PreferenceName[] =>
  [...USER_PREFERENCES, ...DEVICE_TYPE_PREFERENCES].toSorted()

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
