import { IS_ANDROID } from '#app/platform/system.ts'

export const COVER_ASPECT_RATIO = 1.5
export const COVER_RADIUS = IS_ANDROID ? 16 : 8
/** The height of a badge as a fraction of its cover's. */
const COVER_BADGE_RATIO = 0.1
/** The fraction of a badge that is outside the cover. */
const BADGE_OVERHANG_RATIO = 2 / 3
/** The distance between the badges of two neighbouring covers, as a fraction of a badge. */
const BADGE_CLEARANCE_RATIO = 0.5
export const FAN_SCALE = 0.9
/** How far a cover behind another is shifted, as a fraction of its width. */
export const FAN_SHIFT = 0.1

export const coverHeightForWidth = (width: number) => Math.round(width * COVER_ASPECT_RATIO)
export const coverWidthForHeight = (height: number) => Math.round(height / COVER_ASPECT_RATIO)
export const badgeSizeForHeight = (coverHeight: number) => Math.round(coverHeight * COVER_BADGE_RATIO)

const badgeSizeForWidth = (coverWidth: number) => badgeSizeForHeight(coverHeightForWidth(coverWidth))
const badgeOverhangForWidth = (coverWidth: number) =>
  Math.round(badgeSizeForWidth(coverWidth) * BADGE_OVERHANG_RATIO)
export const badgeClearanceForWidth = (coverWidth: number) =>
  Math.round(badgeSizeForWidth(coverWidth) * BADGE_CLEARANCE_RATIO)
const fanOverhangForWidth = (coverWidth: number) => Math.round(coverWidth * (FAN_SHIFT - (1 - FAN_SCALE) / 2))
/** Returns the space for everything outside one side of a cover. */
export const badgeReachForWidth = (coverWidth: number) =>
  badgeOverhangForWidth(coverWidth) + fanOverhangForWidth(coverWidth)
