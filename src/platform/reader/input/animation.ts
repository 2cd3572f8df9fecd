const DURATION_MS = 240

const prefersReducedMotion = () => matchMedia('(prefers-reduced-motion: reduce)').matches

export type Motion = { stop: () => void }

/** Calls `draw` in each frame with a value that goes from `from` to 0, ever more slowly; with reduced motion, 0 at once. */
export function animateToZero(from: number, draw: (value: number) => void, done: () => void): Motion {
  let frame = 0
  const end = () => {
    draw(0)
    done()
  }
  if (prefersReducedMotion() || !from || document.hidden) {
    end()
    return { stop() {} }
  }
  const start = performance.now()
  const step = (now: number) => {
    // The time of a frame can be before the call that requested it
    const left = Math.min(1, Math.max(0, 1 - (now - start) / DURATION_MS))
    if (!left) return end()
    draw(from * left ** 3)
    frame = requestAnimationFrame(step)
  }
  draw(from)
  frame = requestAnimationFrame(step)
  return { stop: () => cancelAnimationFrame(frame) }
}
