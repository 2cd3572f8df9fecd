/** What the browser tells of the machine, at once. */

type BrowserFacts = {
  connection?: { type?: string }
  /** Only some browsers measure it. */
  memory?: { usedJSHeapSize: number }
}
const { connection } = navigator as BrowserFacts

export const deviceModel = (): string => navigator.platform
/** Bytes; fails where the browser doesn't measure. */
export const memoryFootprint = (): number => (performance as BrowserFacts).memory!.usedJSHeapSize

export type NetworkPath = { isOnline: boolean; interface: string }
export const networkPath = (): NetworkPath => ({
  // some runtimes don't say
  isOnline: (navigator.onLine as boolean | undefined) !== false,
  interface: /^(wifi|cellular|ethernet)$/.exec(connection?.type ?? '')?.[0] ?? 'other',
})
