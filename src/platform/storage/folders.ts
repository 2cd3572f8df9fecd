import { facts } from '#app/platform/bridge/device.ts'

/** The addresses of the app's folders, which end with "/". All of the user's data is in `dataDirectory`. */
export const { dataDirectory, cacheDirectory, databaseDirectory } = facts()
