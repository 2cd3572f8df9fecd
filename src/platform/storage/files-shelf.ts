import { service } from '#app/platform/bridge/device.ts'

export const filesShelf = service('filesShelf')
