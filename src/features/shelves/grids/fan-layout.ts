export const FAN_COVER_HEIGHT = 56
const FAN_PEEK = 12
export const FAN_SLOT_WIDTH = FAN_COVER_HEIGHT + 2 * FAN_PEEK

/** Places covers so that each shows at least `FAN_PEEK` beyond the one in front, centred in the slot. */
export function fanLayout(slotWidth: number, widths: readonly number[]): { left: number; width: number }[] {
  let right = -FAN_PEEK
  const covers = widths.map((width) => {
    right = Math.max(right + FAN_PEEK, width)
    return { left: right - width, width }
  })
  const offset = Math.max(0, (slotWidth - right) / 2)
  return covers.map(({ left, width }) => ({ left: left + offset, width }))
}
