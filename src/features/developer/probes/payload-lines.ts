import { isRecord } from '#app/lib/json/is-record.ts'

/* Describes the structure of any server answer. */

export function keysOf(value: unknown): string {
  if (value === undefined || value === null) return '(absent)'
  return typeof value === 'object' ? Object.keys(value).toSorted().join(', ') : `(${typeof value})`
}

function field(container: unknown, key: string): string {
  if (!isRecord(container)) return `${key}: <no container>`
  if (!(key in container)) return `${key}: ABSENT`
  const value = container[key]
  return `${key}: ${typeof value === 'object' && value !== null ? keysOf(value) : String(value)}`
}

export const fieldLines = (indent: 4 | 6, container: unknown, keys: readonly string[]): string[] =>
  keys.map((key) => ' '.repeat(indent) + field(container, key))
