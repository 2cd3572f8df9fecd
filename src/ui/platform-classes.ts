import { IS_ANDROID } from '#app/platform/system.ts'

/** For a short label in capitals. Android shows it as it is written. */
export const CAPITALS = IS_ANDROID ? '' : 'tracking-widest uppercase'
/** The colour of an icon that says that something has succeeded. */
export const SUCCESS_COLOR = IS_ANDROID ? 'text-primary' : 'text-green-600'
/** The size of a value that is being set, where there is little room. */
export const COMPACT_VALUE_SIZE = IS_ANDROID ? 'text-4xl' : 'text-2xl'
