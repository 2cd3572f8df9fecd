/** The element that the reader's keys move the focus to. */
export const SELECTION_MENU_ID = 'selection-menu'
export const SELECTION_MENU_ITEM_SIZE = 52
const SELECTION_MENU_GAP = 8
const SELECTION_MENU_GUTTER = 16
const SELECTION_FALLBACK_HEIGHT = 28

/** Above the selection where there is room, else below it, else at the top limit. */
export function selectionMenuPosition({
  selectionMidX,
  selectionTop,
  selectionHeight = NaN,
  panelWidth,
  windowWidth,
  topLimit,
  bottomLimit,
  insetLeft,
  insetRight,
}: {
  selectionMidX: number
  selectionTop: number
  selectionHeight?: number
  panelWidth: number
  windowWidth: number
  topLimit: number
  bottomLimit: number
  insetLeft: number
  insetRight: number
}) {
  const greatest = windowWidth - insetRight - panelWidth - SELECTION_MENU_GUTTER
  const left = Math.max(insetLeft + SELECTION_MENU_GUTTER, Math.min(selectionMidX - panelWidth / 2, greatest))
  const height = Number.isFinite(selectionHeight) ? Math.max(0, selectionHeight) : SELECTION_FALLBACK_HEIGHT
  const above = selectionTop - SELECTION_MENU_GAP - SELECTION_MENU_ITEM_SIZE
  const below = selectionTop + height + SELECTION_MENU_GAP
  if (above >= topLimit) return { left, top: above }
  return { left, top: below + SELECTION_MENU_ITEM_SIZE <= bottomLimit ? below : topLimit }
}
