import { mapValues } from 'es-toolkit/object'
import { isRecord } from '#app/lib/json/is-record.ts'

/** Changes all texts in a row, also those in its JSON columns, which a backup contains as objects and arrays. */
export function mapTexts<Value>(value: Value, change: (text: string) => string | null): Value
export function mapTexts(value: unknown, change: (text: string) => string | null): unknown {
  if (typeof value === 'string') return change(value)
  if (Array.isArray(value)) return value.map((one) => mapTexts(one, change))
  return isRecord(value) ? mapValues(value, (one) => mapTexts(one, change)) : value
}
