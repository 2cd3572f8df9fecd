import type { Fields } from '#host/cloud/merge.ts'
import { facts, onDeviceEvent, service } from './bridge/device.ts'

export type CloudFields = Fields

/** The platform's cloud records and drive. On a computer they are a folder that the user syncs. */
export const ICloudSync = service('cloud')
export const isICloudSyncAvailable = (): boolean => facts().hasCloud

/** Returns null without a cloud. */
export const addDriveDownloadProgressListener = (
  listener: (progress: { name: string; percent: number }) => void,
): { remove: () => void } | null =>
  isICloudSyncAvailable() ? { remove: onDeviceEvent('driveDownloadProgress', listener) } : null
