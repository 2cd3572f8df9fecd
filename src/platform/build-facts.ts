import { facts } from './bridge/device.ts'

/** What was built and when: `buildNumber` differs for every build. */
export const { version, buildNumber, commit } = facts().build
/** Updates come with the app itself, never over the air. */
export const update = 'embedded'
