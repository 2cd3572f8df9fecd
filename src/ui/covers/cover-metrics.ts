export const COVER_ASPECT_RATIO = 1.5
export const BOOK_THUMBNAIL_WIDTH = 96
export const BOOK_THUMBNAIL_HEIGHT = 144
/** A badge's share of its cover's height. */
export const COVER_BADGE_RATIO = 0.1
/** The share of a badge that reaches past the cover's side. */
export const BADGE_OVERHANG_RATIO = 2 / 3
/** The share of a badge kept free between the badges of two neighbouring covers. */
export const BADGE_CLEARANCE_RATIO = 0.5
export const FAN_SCALE = 0.9
/** How far a card fanned behind a cover is shifted, as a share of the cover's width. */
export const FAN_SHIFT = 0.1

export const coverHeightForWidth = (width: number) => Math.round(width * COVER_ASPECT_RATIO)
export const coverWidthForHeight = (height: number) => Math.round(height / COVER_ASPECT_RATIO)
export const badgeSizeForHeight = (coverHeight: number) => Math.round(coverHeight * COVER_BADGE_RATIO)

const badgeSizeForWidth = (coverWidth: number) => badgeSizeForHeight(coverHeightForWidth(coverWidth))
export const badgeOverhangForWidth = (coverWidth: number) =>
  Math.round(badgeSizeForWidth(coverWidth) * BADGE_OVERHANG_RATIO)
/** The room that a cell keeps free on each side of its cover for the badge. */
export const badgeGutterForWidth = badgeOverhangForWidth
export const badgeClearanceForWidth = (coverWidth: number) =>
  Math.round(badgeSizeForWidth(coverWidth) * BADGE_CLEARANCE_RATIO)
export const fanOverhangForWidth = (coverWidth: number) =>
  Math.round(coverWidth * (FAN_SHIFT - (1 - FAN_SCALE) / 2))
/** All that may stick out on one side of a cover. */
export const badgeReachForWidth = (coverWidth: number) =>
  badgeOverhangForWidth(coverWidth) + fanOverhangForWidth(coverWidth)
