/*
 * Values that are kept when the page is reloaded, but not when the tab is closed. On a phone they would be in memory,
 * because the app keeps running in the background.
 */

const storage = globalThis.sessionStorage as Storage | undefined

export function readTabValue<Value>(key: string): Value | undefined {
  const text = storage?.getItem(key)
  return text ? JSON.parse(text) : undefined
}
export const writeTabValue = (key: string, value: unknown): void =>
  storage?.setItem(key, JSON.stringify(value))
