import { isRecord } from './is-record.ts'

// Readers for JSON from outside in which a value of the wrong type counts as absent.

export const recordOf = (value: unknown): Record<string, unknown> => (isRecord(value) ? value : {})
export const stringOf = (value: unknown): string => (typeof value === 'string' ? value : '')
export const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])
export const recordsOf = (value: unknown): Record<string, unknown>[] => listOf(value).filter(isRecord)
export const stringsOf = (value: unknown): string[] =>
  listOf(value).filter((item) => typeof item === 'string')
/** The texts that a list of records holds under one key. */
export const namesOf = (value: unknown, key = 'name'): string[] =>
  stringsOf(recordsOf(value).map((item) => item[key]))
export const textOrNull = (value: unknown): string | null => (typeof value === 'string' ? value : null)
export const numberOrNull = (value: unknown): number | null =>
  typeof value === 'number' && Number.isFinite(value) ? value : null
