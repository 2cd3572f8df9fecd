import { chunk } from 'es-toolkit/array'
import { ICLOUD_SYNC_ACTIVE, ICLOUD_SYNC_ENABLED } from '#app/core/build-flags.ts'
import { logger } from '#app/core/logging/logger.ts'
import { reportableError } from '#app/core/reporting/reportable-error.ts'
import { getPreferences } from '#app/database/preferences.ts'
import { type CloudFields, ICloudSync, isICloudSyncAvailable } from '#app/platform/cloud.ts'

/* All access to the cloud's records. Without a cloud, reads find nothing and writes do nothing. */

const transientFragments =
  /network|timed out|timeout|service unavailable|temporarily unavailable|try again|rate limit|request rate|throttl|zone busy|not authenticated|could not determine/i
const permanentFragments =
  /in production schema|cannot create new type|cannot change field type|type mismatch|not marked queryable|invalid arguments|bad container|unknown container|permission failure|not permitted|quota exceeded|requires an authenticated account/i

function failureText(failure: unknown): string {
  const message = failure instanceof Object && 'message' in failure ? failure.message : undefined
  return typeof message === 'string' ? message : String(failure)
}

export function classifyCloudKitFailure(failure: unknown): 'transient' | 'permanent' {
  const text = failureText(failure)
  return !transientFragments.test(text) && permanentFragments.test(text) ? 'permanent' : 'transient'
}

let haltReason: string | null = null
export const isSyncHalted = (): boolean => haltReason !== null

function noteCloudKitFailure(failure: unknown): never {
  if (!isSyncHalted() && classifyCloudKitFailure(failure) === 'permanent') {
    haltReason = failureText(failure)
    logger.error(
      `[icloud-sync] CloudKit rejected the request permanently, sync is off for this app run: ${haltReason}`,
    )
  }
  throw failure
}

/**
 * Returns whether the records can be used. Throws after the cloud has refused permanently, so that a pass doesn't take
 * unwritten changes for published.
 */
function canReachRecords(): boolean {
  if (haltReason) throw new Error(`Cloud sync is off for this app run: ${haltReason}`)
  return isICloudSyncAvailable()
}

/** Returns whether this build and this device support cloud sync. */
export const hasCloudSync = (): boolean =>
  ICLOUD_SYNC_ENABLED && ICLOUD_SYNC_ACTIVE && isICloudSyncAvailable()
/**
 * Check this before a pass: without a cloud, it would take its deletions for published, and deleted things would come
 * back later.
 */
export const isCloudSyncOn = async (): Promise<boolean> =>
  hasCloudSync() && !isSyncHalted() && (await getPreferences()).icloudSync

export const getICloudAccountStatus = async (): Promise<string> =>
  isICloudSyncAvailable() ? ICloudSync.accountStatus().catch(() => 'couldNotDetermine') : 'noContainer'
export const getDeviceIdentity = async () =>
  isICloudSyncAvailable() ? ICloudSync.deviceIdentity().catch(() => null) : null
/** Returns whether that device has ever synced with this cloud. */
export const isDeviceOfCloud = async (deviceId: string): Promise<boolean> =>
  isICloudSyncAvailable() && ICloudSync.knowsDevice(deviceId).catch(() => false)

/** Returns false when nothing was written. */
export async function putRecord(
  name: string,
  type: string,
  fields: CloudFields,
  encrypted: CloudFields = {},
): Promise<boolean> {
  if (!canReachRecords()) return false
  await ICloudSync.putRecord(name, type, fields, encrypted).catch(noteCloudKitFailure)
  return true
}

const namesPerRequest = 200
export async function fetchRecords(names: readonly string[]): Promise<Map<string, CloudFields | null>> {
  const records = new Map<string, CloudFields | null>(names.map((name) => [name, null]))
  for (const batch of canReachRecords() ? chunk(names, namesPerRequest) : []) {
    const found = await ICloudSync.fetchRecords(batch).catch(noteCloudKitFailure)
    for (const [index, name] of batch.entries()) records.set(name, found[index] ?? null)
  }
  return records
}
export const fetchRecord = async (name: string): Promise<CloudFields | null> =>
  (await fetchRecords([name])).get(name) ?? null

/** Resolves once everything written has left this device. Rejects when the cloud can't be reached. */
export async function publishRecords(): Promise<void> {
  await ICloudSync.publishRecords()
  const account = await getICloudAccountStatus()
  if (account !== 'available') throw new Error(`The cloud can't be reached: ${account}`)
}

/** Returns whether encrypted fields can be written. A failure never stops the sync. */
export async function probeEncryptionAvailable(): Promise<boolean> {
  if (!isICloudSyncAvailable() || isSyncHalted()) return false
  return ICloudSync.putRecord('EncryptionProbe_v1', 'EncryptionProbe', {}, { probe: 1 }).then(
    () => true,
    () => false,
  )
}

type Pass =
  | 'status'
  | 'server'
  | 'lists'
  | 'links'
  | 'settings'
  | 'progress'
  | 'passphrase'
  | 'backup'
  | 'restore'
export function logICloudFailure(pass: Pass, message: string, error?: unknown): void {
  if (error === undefined) logger.error(message)
  else logger.error(message, reportableError('ICloudSyncFailed', error, { tags: { 'icloud.pass': pass } }))
}
