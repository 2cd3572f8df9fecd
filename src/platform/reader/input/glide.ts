const duration = 240

const isStill = () => matchMedia('(prefers-reduced-motion: reduce)').matches

export type Glide = { stop: () => void }

/** Draws `from` slowing down to 0. Who asks for less motion sees the end at once. */
export function glide(from: number, draw: (value: number) => void, done: () => void): Glide {
  let frame = 0
  const end = () => {
    draw(0)
    done()
  }
  if (isStill() || !from || document.hidden) {
    end()
    return { stop() {} }
  }
  const start = performance.now()
  const step = (now: number) => {
    // a frame's time can lie before the moment that asked for it
    const left = Math.min(1, Math.max(0, 1 - (now - start) / duration))
    if (!left) return end()
    draw(from * left ** 3)
    frame = requestAnimationFrame(step)
  }
  draw(from)
  frame = requestAnimationFrame(step)
  return { stop: () => cancelAnimationFrame(frame) }
}
