import { service } from '#app/platform/bridge/device.ts'

/** Takes files into the library: keeps them until their import has ended, and does the work on the disk. */
export const imports = service('imports')
