import type { EdgeInsets } from 'react-native-safe-area-context'

/** The mini player's bar and the air around it. */
export const MINI_PLAYER_RESERVED_HEIGHT = 88
/** A tab bar and the air above it. */
export const TAB_NAVIGATOR_OFFSET = 64
export const STACK_NAVIGATOR_OFFSET = 8
export const VERTICAL_BAR_BOTTOM_OFFSET = 16
/** Its two lines share one bar with the cover and the buttons. */
export const MINI_PLAYER_MAX_FONT_MULTIPLIER = 1.3
export const VODURO_BAR_INSET = 20
/** A symbol of 24 in a button of 44. */
export const ICON_BUTTON_SLACK = 10

const BAR_COLUMN_WIDTH = 64
/** Side insets that keep content clear of the safe area, and of system bars that stand in a column. */
export const sideInsetsClearOfBarColumn = ({ left, right }: EdgeInsets, verticalBarEdge: string) => ({
  left: verticalBarEdge === 'left' ? Math.max(left, BAR_COLUMN_WIDTH) : left,
  right: verticalBarEdge === 'right' ? Math.max(right, BAR_COLUMN_WIDTH) : right,
})
