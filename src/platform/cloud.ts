import type { Fields } from '#host/cloud/merge.ts'
import { facts, onDeviceEvent, service } from './bridge/device.ts'

export type CloudFields = Fields

/** The platform's cloud records and drive. On a computer they are a folder that the user syncs. */
export const ICloudSync = service('cloud')
export const isICloudSyncAvailable = (): boolean => facts().hasCloud

/** Returns the function that stops listening. */
export const onDriveDownloadProgress = (listener: (progress: { name: string; percent: number }) => void) =>
  onDeviceEvent('driveDownloadProgress', listener)
