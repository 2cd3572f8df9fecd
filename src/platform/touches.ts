/** A finger or the mouse button going down or up. `time` is when the device saw it. */
export type Touch = { x: number; y: number; time: number; touches: number; target: unknown }

/** Observes every touch of the app without claiming it. */
export function observeTouches(onStart: (touch: Touch) => void, onEnd: (touch: Touch) => void): void {
  const listen = (type: 'pointerdown' | 'pointerup', listener: (touch: Touch) => void) =>
    document.addEventListener(
      type,
      ({ button, pageX: x, pageY: y, timeStamp: time, isPrimary, target }) => {
        if (button === 0) listener({ x, y, time, touches: isPrimary ? 1 : 2, target })
      },
      { capture: true, passive: true },
    )
  listen('pointerdown', onStart)
  listen('pointerup', onEnd)
}
