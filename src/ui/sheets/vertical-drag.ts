import { useEffect, useEffectEvent, type RefObject } from 'react'

/** A shorter movement is a press. */
const SLACK = 6
/** If the finger rested this long before it was lifted, the speed is 0. */
const REST_MS = 80

type Drag = {
  onMove: (distance: number) => void
  onEnd: (distance: number, speed: number) => void
}

/**
 * Makes an element draggable up and down, by touch or mouse. Distances are positive downwards, the speed is in points
 * per second.
 */
export function useVerticalDrag(handle: RefObject<HTMLElement | null>, drag: Drag) {
  const onMove = useEffectEvent(drag.onMove)
  const onEnd = useEffectEvent(drag.onEnd)
  useEffect(() => {
    const element = handle.current!
    let stop = () => {}
    const begin = ({ pageY: from, pointerId, button }: PointerEvent) => {
      if (button !== 0) return
      stop()
      let last = { distance: 0, time: performance.now(), speed: 0 }
      let moves = false
      const move = (event: PointerEvent) => {
        if (event.pointerId !== pointerId) return
        const distance = event.pageY - from
        moves ||= Math.abs(distance) > SLACK
        if (!moves) return
        const time = performance.now()
        const speed = ((distance - last.distance) / Math.max(time - last.time, 1)) * 1000
        last = { distance, time, speed }
        onMove(distance)
      }
      const end = (event: PointerEvent) => {
        if (event.pointerId !== pointerId) return
        stop()
        if (!moves) return
        ignoreClick()
        const rested = performance.now() - last.time > REST_MS
        onEnd(last.distance, rested ? 0 : last.speed)
      }
      // On the window, because the pointer soon leaves the element
      window.addEventListener('pointermove', move)
      window.addEventListener('pointerup', end)
      window.addEventListener('pointercancel', end)
      stop = () => {
        window.removeEventListener('pointermove', move)
        window.removeEventListener('pointerup', end)
        window.removeEventListener('pointercancel', end)
      }
    }
    element.addEventListener('pointerdown', begin)
    return () => {
      stop()
      element.removeEventListener('pointerdown', begin)
    }
  }, [handle])
}

/** Ignores the click that a browser sends at the end of a drag. */
export function ignoreClick() {
  const ignore = (event: Event) => event.stopPropagation()
  window.addEventListener('click', ignore, true)
  setTimeout(() => window.removeEventListener('click', ignore, true))
}
