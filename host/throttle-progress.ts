/** Passes on ten calls a second at most: what tells progress needn't tell every byte. */
export function throttleProgress<A extends unknown[]>(tell: (...given: A) => void) {
  let last = 0
  return (...given: A) => {
    const now = Date.now()
    if (now - last < 100) return
    last = now
    tell(...given)
  }
}
