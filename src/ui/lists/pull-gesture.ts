const TOUCH_DISTANCE = 90
/** Three steps of a mouse wheel, so that it doesn't happen by accident. */
const WHEEL_DISTANCE = 300
const WHEEL_PAUSE_MS = 250

/**
 * Detects that a scrolled element is pulled down beyond its top, by touch or wheel. `onPull` gets the progress from 0
 * to 1. Returns a function that stops listening.
 */
export function createPull(scroller: HTMLElement, onPull: (share: number) => void, onRelease: () => void) {
  let startY: number | null = null
  let share = 0
  const pull = (next: number) => onPull((share = Math.min(Math.max(next, 0), 1)))
  const finish = () => {
    const done = share === 1
    startY = null
    if (share) pull(0)
    if (done) onRelease()
  }

  const onTouchStart = (event: TouchEvent) => {
    startY = scroller.scrollTop <= 0 && event.touches.length === 1 ? event.touches[0]!.clientY : null
  }
  const onTouchMove = (event: TouchEvent) => {
    if (startY === null) return
    const distance = event.touches[0]!.clientY - startY
    if (scroller.scrollTop > 0 || distance < 0) startY = null
    pull(startY === null ? 0 : distance / TOUCH_DISTANCE)
  }

  let wheeled = 0
  let wheelEnd: ReturnType<typeof setTimeout> | undefined
  const onWheel = (event: WheelEvent) => {
    // Only a movement that starts at the top counts, not the end of a scroll towards it
    if (wheelEnd === undefined) wheeled = scroller.scrollTop <= 0 ? 0 : Number.NEGATIVE_INFINITY
    clearTimeout(wheelEnd)
    wheelEnd = setTimeout(() => {
      wheelEnd = undefined
      finish()
    }, WHEEL_PAUSE_MS)
    wheeled = event.deltaY < 0 ? wheeled - event.deltaY : Number.NEGATIVE_INFINITY
    pull(wheeled / WHEEL_DISTANCE)
  }

  scroller.addEventListener('touchstart', onTouchStart, { passive: true })
  scroller.addEventListener('touchmove', onTouchMove, { passive: true })
  scroller.addEventListener('touchend', finish)
  scroller.addEventListener('touchcancel', finish)
  scroller.addEventListener('wheel', onWheel, { passive: true })
  return () => {
    clearTimeout(wheelEnd)
    scroller.removeEventListener('touchstart', onTouchStart)
    scroller.removeEventListener('touchmove', onTouchMove)
    scroller.removeEventListener('touchend', finish)
    scroller.removeEventListener('touchcancel', finish)
    scroller.removeEventListener('wheel', onWheel)
  }
}
