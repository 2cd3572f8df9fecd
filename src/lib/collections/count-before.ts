/**
 * Returns how many of `length` things, from the first one on, are before a place. `isBefore` is asked only about a few
 * of them, by their index, so they have to be sorted.
 */
export function countBefore(length: number, isBefore: (index: number) => boolean): number {
  let low = 0
  let high = length
  while (low < high) {
    const middle = (low + high) >> 1
    if (isBefore(middle)) low = middle + 1
    else high = middle
  }
  return low
}
