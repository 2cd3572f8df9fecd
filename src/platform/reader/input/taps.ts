/** The part of the page that was tapped. The outer fifths turn pages. */
export type Zone = 'left' | 'middle' | 'right'
export const zoneOf = (x: number, width: number): Zone =>
  x < width * 0.2 ? 'left' : x > width * 0.8 ? 'right' : 'middle'

const doubleTime = 280
const doubleDistance = 30

/** Distinguishes double taps from single ones. A single tap is reported once no second one has followed. */
export function pressCounter<Press extends { x: number; y: number }>(
  single: (press: Press) => void,
  double: (press: Press) => void,
) {
  let first: { press: Press; timer: ReturnType<typeof setTimeout> } | undefined
  return (press: Press) => {
    if (first) {
      clearTimeout(first.timer)
      const { press: before } = first
      first = undefined
      if (Math.hypot(press.x - before.x, press.y - before.y) < doubleDistance) return double(press)
      single(before)
    }
    const timer = setTimeout(() => {
      first = undefined
      single(press)
    }, doubleTime)
    first = { press, timer }
  }
}
