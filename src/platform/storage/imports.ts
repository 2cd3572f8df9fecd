import { service } from '#app/platform/bridge/device.ts'

/** The host's part of an import: it keeps the files until their import has ended, and does the work on the disk. */
export const imports = service('imports')
