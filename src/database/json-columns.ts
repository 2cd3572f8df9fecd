/** What a JSON column holds, whether it comes parsed or, through `rawDb`, as text. Nonsense gives null. */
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
