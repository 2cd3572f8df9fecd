import { isRecord } from '#app/lib/json/is-record.ts'
import { textOrNull } from '#app/lib/json/loose-json.ts'

/* The strict validators return the value or throw a message for the user. The `…OrNull` ones never throw. */

export function fail(message: string): never {
  throw new Error(message)
}

export const isAbsent = (value: unknown): value is null | undefined => value === null || value === undefined
export const isCount = (value: unknown): value is number =>
  typeof value === 'number' && Number.isSafeInteger(value) && value >= 0
export const isMeasure = (value: unknown): value is number =>
  typeof value === 'number' && Number.isFinite(value) && value >= 0
export const isOneOf = <Word extends string>(words: readonly Word[], value: unknown): value is Word =>
  words.some((word) => word === value)

export const idOrNull = (value: unknown): number | null => (isCount(value) && value > 0 ? value : null)
export const trimmedOrNull = (value: unknown): string | null => textOrNull(value)?.trim() || null
export function webUrlOrNull(value: unknown): string | null {
  const url = trimmedOrNull(value)
  return url && /^https?:$/.test(URL.parse(url)?.protocol ?? '') ? url : null
}

const INVALID_LIST = 'BookOrbit returned an invalid list.'

export const record = (value: unknown): Record<string, unknown> =>
  isRecord(value) ? value : fail('BookOrbit returned an unsupported response.')
export const string = (value: unknown): string =>
  textOrNull(value) ?? fail('BookOrbit returned an invalid text field.')
export const optionalString = (value: unknown): string | null => (isAbsent(value) ? null : string(value))
export const id = (value: unknown): number =>
  idOrNull(value) ?? fail('BookOrbit returned an invalid identifier.')
export const array = (value: unknown): unknown[] => (Array.isArray(value) ? value : fail(INVALID_LIST))
export const records = (value: unknown): Record<string, unknown>[] => array(value).map(record)
export const strings = (value: unknown): string[] =>
  array(value).map((entry) => textOrNull(entry) ?? fail(INVALID_LIST))
