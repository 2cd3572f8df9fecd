/*
 * What outlasts a reload of the page, though not the tab. A phone's app keeps such things in memory, as it goes on while it
 * is out of sight.
 */

const storage = globalThis.sessionStorage as Storage | undefined

export function readTabValue<Value>(key: string): Value | undefined {
  const text = storage?.getItem(key)
  return text ? JSON.parse(text) : undefined
}
export const writeTabValue = (key: string, value: unknown): void =>
  storage?.setItem(key, JSON.stringify(value))
