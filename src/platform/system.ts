import { facts } from './bridge/device.ts'

const { system } = facts()
/** Chooses the Material look and switches off what that platform lacks. Never changes while the app runs. */
export const IS_ANDROID = system === 'android'
/** Reads books aloud and records them. */
export const HAS_NARRATION = !IS_ANDROID
/** Syncs and backs up through iCloud, or through the shared folder that stands in for it. */
export const HAS_ICLOUD = !IS_ANDROID
/** Plays the user's own music under a book. */
export const HAS_MUSIC = !IS_ANDROID
/** Lets the user choose a folder, such as one with the tracks of an audiobook. */
export const CAN_PICK_FOLDERS = !IS_ANDROID
/** Opens web stores within the app, which imports what they let the user download. */
export const BROWSES_IN_APP = !IS_ANDROID
/** Shows another icon of the app if the user chooses one. */
export const HAS_APP_ICONS = !IS_ANDROID
/** The system's name for servers and logs. */
export const PLATFORM = IS_ANDROID ? 'android' : 'web'
/** On a computer. Settings without effect there aren't shown, and texts don't speak of a phone's system. */
export const IN_BROWSER = system === 'browser'
/** The screens are in a browser's page. Also true while the gallery shows Android's look. */
export const DRAWN_BY_BROWSER = typeof document !== 'undefined'
/** How long screen readers take, in ms, to learn of a frame that was hidden. They ignore a focus that comes before. */
export const FRAME_KNOWN_MS = 250
/** The word for the device in texts. */
export const DEVICE = IN_BROWSER ? 'computer' : 'phone'
/** Where backups of all devices lie. */
export const CLOUD_DRIVE = IN_BROWSER ? 'the shared folder' : 'iCloud Drive'
/** How a page is pulled down, which refreshes it. A mouse can't drag it, but its wheel can. */
export const PULL_DOWN = IN_BROWSER ? 'scroll up past the top' : 'pull down'
export const IS_IPAD = system === 'ipad'
