import { withTimeout } from 'es-toolkit/promise'
import { capitalize } from 'es-toolkit/string'
import { logger } from '#app/core/logging/logger.ts'
import { decodeJsonObject } from '#app/database/json-columns.ts'
import {
  BackupImportError,
  isEmptyLibrary,
  newestFirst,
  parseBackupTimestamp,
  readManifest,
  selectBackupsToPrune,
  sidecarNameFor,
} from '#app/features/backup/archive-format.ts'
import type { BackupEntry } from '#app/features/backup/backup-folder.ts'
import { importBackupFile } from '#app/features/backup/import-backup.ts'
import { logICloudFailure } from '#app/features/icloud-sync/cloud-records.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { ICloudSync, isICloudSyncAvailable } from '#app/platform/cloud.ts'
import { randomUUID } from '#app/platform/random.ts'
import { files } from '#app/platform/storage/files.ts'
import { cacheDirectory } from '#app/platform/storage/folders.ts'
import { CLOUD_DRIVE, IN_BROWSER } from '#app/platform/system.ts'

/*
 * Copies backups to the cloud drive. Each has a small file with its manifest and size, so that listing them downloads
 * no archive.
 */

export type ICloudBackupEntry = Omit<BackupEntry, 'uri' | 'automatic'> & { isDownloaded: boolean }

const SIDECAR_TIMEOUT_MS = 20_000

/** Everything else here needs the drive. */
export const isICloudDriveAvailable = async (): Promise<boolean> =>
  isICloudSyncAvailable() && ICloudSync.driveAvailable().catch(() => false)

const logFailure = (message: string, error: unknown) =>
  logICloudFailure('backup', `[icloud-backup] ${message}`, error)

async function withStagedFile<Result>(name: string, work: (uri: string) => Promise<Result>): Promise<Result> {
  const folder = `${cacheDirectory}icloud-backup/`
  const uri = `${folder}${randomUUID()}-${name}`
  await files.makeDirectoryAsync(folder, { intermediates: true })
  try {
    return await work(uri)
  } finally {
    await files.deleteAsync(uri, { idempotent: true }).catch(() => {})
  }
}

async function readSidecar(name: string) {
  try {
    return await withStagedFile(name, async (uri) => {
      await withTimeout(() => ICloudSync.downloadDriveBackup(name, uri), SIDECAR_TIMEOUT_MS)
      const sidecar = decodeJsonObject(await files.readText(uri))
      const manifest = readManifest(sidecar?.manifest)
      return (
        manifest && { manifest, sizeBytes: typeof sidecar?.sizeBytes === 'number' ? sidecar.sizeBytes : 0 }
      )
    })
  } catch (error) {
    logFailure(`unreadable sidecar ${name}`, error)
    return null
  }
}

/** Returns the newest first. Never throws: without a drive there are none. */
export async function listICloudBackups(): Promise<ICloudBackupEntry[]> {
  if (!(await isICloudDriveAvailable())) return []
  const listing = await ICloudSync.listDriveBackups().catch((error: unknown) => {
    logFailure('list failed', error)
    return []
  })
  const backups: ICloudBackupEntry[] = []
  for (const { name, sizeBytes, isDownloaded } of listing) {
    const createdAtMs = parseBackupTimestamp(name)
    if (createdAtMs === null) continue
    const hasSidecar = listing.some((file) => file.name === sidecarNameFor(name))
    const sidecar = hasSidecar ? await readSidecar(sidecarNameFor(name)) : null
    backups.push({ name, createdAtMs, sizeBytes, isDownloaded, manifest: null, ...sidecar })
  }
  return newestFirst(backups)
}

/** Thrown when the archive couldn't be downloaded completely. An older one may still work. */
export class BundleDownloadError extends Error {
  override name = 'BundleDownloadError'
}

/** Downloads an archive and adds it to the device's backups. */
export async function fetchICloudBackup(name: string) {
  if (!(await isICloudDriveAvailable()))
    throw new BackupImportError(
      IN_BROWSER
        ? "The shared folder can't be reached."
        : "iCloud Drive isn't available. Check that you're signed in to iCloud.",
    )
  return withStagedFile(name, async (uri) => {
    await ICloudSync.downloadDriveBackup(name, uri).catch((error: unknown) => {
      logFailure(`fetch of ${name} failed`, error)
      throw new BundleDownloadError(String(error))
    })
    logger.info(`[icloud-backup] materialized ${name}`)
    return (await importBackupFile(uri)).entry
  })
}

export async function deleteICloudBackup(name: string): Promise<void> {
  await ICloudSync.deleteDriveBackup(name)
  await ICloudSync.deleteDriveBackup(sidecarNameFor(name))
}

/**
 * Deletes old backups. The newest of each device stay: otherwise a second computer with few books would delete those of
 * the main one. Backups of earlier versions don't name their device, and count as those of one more.
 */
async function pruneICloudBackups(keep: number, justUploaded: string): Promise<void> {
  if (keep <= 0) return
  let deleted = 0
  const ofDevices = Map.groupBy(await listICloudBackups(), ({ manifest }) => manifest?.deviceId)
  for (const name of [...ofDevices.values()].flatMap((own) => selectBackupsToPrune(own, keep, justUploaded)))
    try {
      await deleteICloudBackup(name)
      deleted++
    } catch (error) {
      logFailure(`could not prune ${name}`, error)
    }
  if (deleted) logger.info(`[icloud-backup] pruned ${deleted} bundle(s)`)
}

/**
 * Uploads a backup and keeps the newest `keep` of this device on the drive. An empty library is never uploaded,
 * because it would replace a full one. Returns null, or why the upload failed.
 */
export async function mirrorBackupToICloud(
  { name, uri, manifest, sizeBytes }: BackupEntry,
  keep: number,
): Promise<string | null> {
  if (!manifest) return 'backup has no manifest'
  if (!(await isICloudDriveAvailable())) {
    logger.info('[icloud-backup] skipped upload, iCloud Drive unavailable')
    return `${capitalize(CLOUD_DRIVE)} can't be reached.`
  }
  if (isEmptyLibrary(manifest)) {
    logger.info('[icloud-backup] skipped upload, the library is empty')
    return null
  }
  try {
    await withStagedFile(sidecarNameFor(name), async (sidecar) => {
      await files.writeText(sidecar, JSON.stringify({ manifest, sizeBytes }))
      await ICloudSync.uploadDriveBackup(sidecar, sidecarNameFor(name))
    })
    await ICloudSync.uploadDriveBackup(uri, name)
  } catch (error) {
    logFailure(`upload of ${name} failed`, error)
    return syncErrorMessage(error)
  }
  logger.info(`[icloud-backup] uploaded ${name} (${sizeBytes} bytes)`)
  await pruneICloudBackups(keep, name)
  return null
}
