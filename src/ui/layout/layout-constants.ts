import type { EdgeInsets } from 'react-native-safe-area-context'

/** The height of the mini player with its margin. */
export const MINI_PLAYER_RESERVED_HEIGHT = 88
/** The height of the tab bar with its margin. */
export const TAB_NAVIGATOR_OFFSET = 64
export const STACK_NAVIGATOR_OFFSET = 8
export const VERTICAL_BAR_BOTTOM_OFFSET = 16
/** Limited because its two lines are in one bar with the cover and the buttons. */
export const MINI_PLAYER_MAX_FONT_MULTIPLIER = 1.3
export const VODURO_BAR_INSET = 20
/** The space around a symbol of 24 points in a button of 44. */
export const ICON_BUTTON_SLACK = 10

const BAR_COLUMN_WIDTH = 64
/** Returns side insets that avoid the safe area, and system bars at the side of the screen. */
export const sideInsetsClearOfBarColumn = ({ left, right }: EdgeInsets, verticalBarEdge: string) => ({
  left: verticalBarEdge === 'left' ? Math.max(left, BAR_COLUMN_WIDTH) : left,
  right: verticalBarEdge === 'right' ? Math.max(right, BAR_COLUMN_WIDTH) : right,
})
