import { service } from '#app/platform/bridge/device.ts'

export const archives = service('archives')
