import { service } from '#app/platform/bridge/device.ts'

export const secureStore = service('secureStore')
