import { ICloudSync, isICloudSyncAvailable, onDriveDownloadProgress } from '#app/platform/cloud.ts'

/* Reads and writes backups in the cloud drive. Without a drive there are none, and nothing is stored. */

export const isICloudDriveAvailable = async (): Promise<boolean> =>
  isICloudSyncAvailable() && ICloudSync.driveAvailable().catch(() => false)

/** Returns the newest first, with their manifest files. */
export const listDriveBackups = async () =>
  isICloudSyncAvailable()
    ? (await ICloudSync.listDriveBackups()).toSorted((a, b) => b.modifiedAtMs - a.modifiedAtMs)
    : []

export async function uploadDriveBackup(localUri: string, name: string): Promise<boolean> {
  if (isICloudSyncAvailable()) await ICloudSync.uploadDriveBackup(localUri, name)
  return isICloudSyncAvailable()
}

export async function downloadDriveBackup(name: string, localUri: string): Promise<boolean> {
  if (isICloudSyncAvailable()) await ICloudSync.downloadDriveBackup(name, localUri)
  return isICloudSyncAvailable()
}

export async function deleteDriveBackup(name: string): Promise<void> {
  if (isICloudSyncAvailable()) await ICloudSync.deleteDriveBackup(name)
}

export const addDriveDownloadProgressListener = (listener: Parameters<typeof onDriveDownloadProgress>[0]) =>
  isICloudSyncAvailable() ? { remove: onDriveDownloadProgress(listener) } : null
