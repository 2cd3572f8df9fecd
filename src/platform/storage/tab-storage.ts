/*
 * Values that are kept when the page is reloaded, but not when the tab is closed. On a phone they would be in memory,
 * because the app keeps running in the background.
 */

const storage = globalThis.sessionStorage as Storage | undefined
/** Used without a page. */
const memory = new Map<string, string>()

export function readTabValue<Value>(key: string): Value | undefined {
  const text = storage ? storage.getItem(key) : memory.get(key)
  return text ? JSON.parse(text) : undefined
}
export function writeTabValue(key: string, value: unknown): void {
  const text = JSON.stringify(value)
  if (storage) storage.setItem(key, text)
  else memory.set(key, text)
}
