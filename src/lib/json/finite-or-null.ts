/** Reads a number that servers send as a number or as text. Returns null for anything else. */
export function finiteOrNull(value: unknown): number | null {
  const number = typeof value === 'string' && value.trim() ? Number(value) : value
  return typeof number === 'number' && Number.isFinite(number) ? number : null
}
