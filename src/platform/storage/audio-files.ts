import { service } from '#app/platform/bridge/device.ts'

export const audioFiles = service('audioFiles')
