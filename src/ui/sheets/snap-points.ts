import { projectDecel } from '#app/ui/theme/motion.ts'

/**
 * Returns where a dragged sheet stops: the index of the height that its speed leads to, or -1 for closed. Heights are
 * in ascending order; the speed is positive upwards.
 */
export function sheetRest(shown: number, speed: number, heights: readonly number[]) {
  const aim = projectDecel(shown, speed, 0.99)
  let best = -1
  let distance = aim
  for (const [index, height] of heights.entries())
    if (Math.abs(height - aim) <= distance) {
      best = index
      distance = Math.abs(height - aim)
    }
  return best
}
