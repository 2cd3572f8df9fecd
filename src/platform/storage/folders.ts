import { facts } from '#app/platform/bridge/device.ts'

/** Folder addresses end with "/". Everything that belongs to the reader's books lies under `dataDirectory`. */
export const { dataDirectory, cacheDirectory, databaseDirectory } = facts()
