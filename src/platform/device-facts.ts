/** The machine, as far as the browser tells. */

export const deviceModel = (): string => navigator.platform

/** Only browsers of Chromium's family do. */
export const measuresMemory = (): boolean => 'memory' in performance

/** Bytes; fails in browsers that don't measure it. */
export const memoryFootprint = (): number =>
  (performance as unknown as { memory: { usedJSHeapSize: number } }).memory.usedJSHeapSize

type MeasuredPerformance = Performance & { memory?: { totalJSHeapSize: number; usedJSHeapSize: number } }

/** The JavaScript heap, where the browser tells. No browser reports its garbage collections. */
export function engineStatistics(): Record<string, unknown> | undefined {
  const { memory }: MeasuredPerformance = performance
  return memory && { heapBytes: memory.totalJSHeapSize, allocatedBytes: memory.usedJSHeapSize }
}

/** In bytes, rounded by the browser. */
export function totalMemory(): number | undefined {
  const { deviceMemory }: Navigator & { deviceMemory?: number } = navigator
  return deviceMemory && deviceMemory * 2 ** 30
}
