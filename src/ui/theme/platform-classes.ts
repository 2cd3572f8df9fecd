import { IS_ANDROID } from '#app/platform/system.ts'

/** For a short label in capitals. Android shows it as it is written. */
export const CAPITALS = IS_ANDROID ? '' : 'tracking-widest uppercase'
/** The colour of an icon that says that something has succeeded. */
export const SUCCESS_COLOR = IS_ANDROID ? 'text-primary' : 'text-green-600'
/** The size of a value that is being set, where there is little room. */
export const COMPACT_VALUE_SIZE = IS_ANDROID ? 'text-4xl' : 'text-2xl'
/** The look of the play button in a bar. */
export const BAR_PLAY_BUTTON = IS_ANDROID
  ? { size: 24, buttonClassName: 'bg-primary size-11 rounded-2xl', iconClassName: 'text-primary-foreground' }
  : { size: 30, buttonClassName: 'size-11 rounded-full' }
