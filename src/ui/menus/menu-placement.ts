type Box = { left: number; top: number; right: number; bottom: number }
type Size = { width: number; height: number }

const GAP = 6
const EDGE = 8

/**
 * Returns the position of a menu: below its control, or above it if there is more room, aligned with the control's
 * nearer edge, and always inside the window. Distances are from the window's edges.
 */
export function placeMenu(control: Box, menu: Size, window: Size, rightToLeft = false) {
  const below = window.height - control.bottom - GAP - EDGE
  const above = control.top - GAP - EDGE
  const opensUp = menu.height > below && above > below
  const aside = control.left + control.right - window.width
  // For a control in the middle, at its end, where a row shows its value
  const alongRight = aside === 0 ? !rightToLeft : aside > 0
  const aligned = alongRight ? window.width - control.right : control.left
  const distance = Math.max(EDGE, Math.min(aligned, window.width - menu.width - EDGE))
  return {
    // A submenu that opens may widen the menu, which then grows away from this edge
    [alongRight ? 'right' : 'left']: distance,
    ...(opensUp ? { bottom: window.height - control.top + GAP } : { top: control.bottom + GAP }),
    maxHeight: Math.max(opensUp ? above : below, 0),
    // The animation starts at the control
    transformOrigin: `${alongRight ? 'right' : 'left'} ${opensUp ? 'bottom' : 'top'}`,
  }
}
