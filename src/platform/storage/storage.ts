import { service } from '#app/platform/bridge/device.ts'

export const storage = service('storage')
