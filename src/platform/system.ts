import { facts } from './bridge/device.ts'

const { system } = facts()
/** Chooses the Material look and switches off what that platform lacks. Never changes while the app runs. */
export const IS_ANDROID = system === 'android'
export const IS_IPAD = system === 'ipad'
