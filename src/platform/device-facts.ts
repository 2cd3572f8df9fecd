/** What the browser tells of the machine, at once. */

export const deviceModel = (): string => navigator.platform

/** Bytes; fails in browsers that don't measure it. */
export const memoryFootprint = (): number =>
  (performance as unknown as { memory: { usedJSHeapSize: number } }).memory.usedJSHeapSize
