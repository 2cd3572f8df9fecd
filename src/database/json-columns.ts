/**
 * Returns the value of a JSON column, which is already parsed or, from `rawDb`, a text. Returns null for invalid JSON.
 */
export function decodeJsonColumn(value: unknown): unknown {
  if (typeof value !== 'string') return value ?? null
  try {
    return JSON.parse(value)
  } catch {
    return null
  }
}
export function decodeJsonObject(value: unknown): Record<string, unknown> | null {
  const decoded = decodeJsonColumn(value)
  return typeof decoded === 'object' && !Array.isArray(decoded) ? (decoded as Record<string, unknown>) : null
}
