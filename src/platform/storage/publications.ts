import { service } from '#app/platform/bridge/device.ts'

export const publications = service('publications')
