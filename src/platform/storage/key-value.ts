import { service, serviceNow } from '#app/platform/bridge/device.ts'

export const keyValues = service('keyValues')
export const keyValuesNow = serviceNow('keyValues')
