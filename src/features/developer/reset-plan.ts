import { BACKUP_PASSPHRASE_KEY } from '#app/features/icloud-sync/passphrase.ts'
import {
  loginScopeKey,
  serverPasswordKey,
  serverSessionKey,
  serverTokenKey,
} from '#app/features/sources/server-credentials.ts'

/** From the least to the most thorough. */
export const DEV_RESET_KINDS = ['servers', 'keep-backups', 'all'] as const
export type DevResetKind = (typeof DEV_RESET_KINDS)[number]

export const DEV_RESET_LABELS: Record<DevResetKind, { title: string; detail: string }> = {
  servers: {
    title: 'Remove all servers',
    detail: 'Every server, its books and its logins. Keeps on-device books, settings, lists and backups.',
  },
  'keep-backups': {
    title: 'Wipe all but backups',
    detail: 'Everything on this device except local backups and the backup passphrase. For testing restore.',
  },
  all: {
    title: 'Wipe everything',
    detail: 'Everything on this device, local backups included. iCloud is never touched.',
  },
}

export const parseDevResetKind = (value: unknown): DevResetKind | null =>
  DEV_RESET_KINDS.find((kind) => kind === value) ?? null

/** Returns what a kind of reset does in addition to switching cloud sync off and removing the servers. */
export function planDevReset(kind: DevResetKind) {
  const wipes = kind !== 'servers'
  return {
    wipeDatabase: wipes,
    deleteDataFiles: wipes,
    deleteVoiceModels: kind === 'all',
    clearKeyValueStore: wipes,
    deleteLocalBackups: kind === 'all',
    reload: wipes,
  }
}
type DevResetPlan = ReturnType<typeof planDevReset>

const PER_SERVER_KEYS = [
  serverTokenKey,
  serverPasswordKey,
  (uuid: string) => `backup.server.${uuid}.token`,
  serverSessionKey,
  loginScopeKey,
]
const PER_READING_ACCOUNT_KEYS = ['access', 'refresh', 'expiresAt']
const ACCOUNT_KEYS = [
  'lectern.orchestrator.refresh',
  'lectern.orchestrator.access',
  'lectern.user.uuid',
  'lectern.bookhost.renewAt',
  'lectern.cloud.deletedAt',
  'patreon.session_cookie',
  'patreon.username',
  'patreon.session_expired',
  'music.navidrome.credentials',
  'plex_auth_session',
  'backup.restoredLogins',
]
const DEVICE_IDENTITY_KEYS = ['lectern.device.uuid', 'plex.clientIdentifier']

/** Returns the keys to delete. The secure store can't list its keys, so new kinds of secrets must be added here. */
export function keychainKeysFor(
  kind: DevResetKind,
  {
    serverUuids,
    readingAccountUuids,
    plexMachines,
  }: Record<'serverUuids' | 'readingAccountUuids' | 'plexMachines', readonly string[]>,
): string[] {
  const serverKeys = serverUuids.flatMap((uuid) => PER_SERVER_KEYS.map((keyOf) => keyOf(uuid)))
  if (kind === 'servers') return serverKeys
  return [
    ...serverKeys,
    ...readingAccountUuids.flatMap((uuid) =>
      PER_READING_ACCOUNT_KEYS.map((entry) => `readingAccount.${uuid}.${entry}`),
    ),
    ...plexMachines.map((machine) => `plex.machine.${machine}.token`),
    ...ACCOUNT_KEYS,
    ...(kind === 'all' ? [BACKUP_PASSPHRASE_KEY, ...DEVICE_IDENTITY_KEYS] : []),
  ]
}

/** These tables stay, because their rows are written by migrations, which don't run after a reset. */
const KEPT_TABLES = [
  'kysely_migration',
  'kysely_migration_lock',
  'status',
  'progress_stamp',
  'link_input_stamp',
]

export const tablesToWipe = (names: readonly string[]): string[] =>
  names.filter((name) => !name.startsWith('sqlite_') && !KEPT_TABLES.includes(name))

export function dataEntriesToDelete(names: readonly string[], plan: DevResetPlan): string[] {
  const kept = ['database', !plan.deleteVoiceModels && 'TTSModels', !plan.deleteLocalBackups && 'backups']
  return names.filter((name) => !kept.includes(name))
}
