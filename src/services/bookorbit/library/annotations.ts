import { minBy } from 'es-toolkit/array'
import { sum } from 'es-toolkit/math'
import { HIGHLIGHT_COLORS } from '#app/features/reader/contents/highlight-colors.ts'
import type { BookOrbitClient } from '#app/services/bookorbit/client.ts'
import {
  array,
  fail,
  id,
  isCount,
  optionalString,
  record,
  string,
} from '#app/services/bookorbit/validators.ts'

/* Reads and writes annotations in BookOrbit's format. */

const PAGE_SIZE = 100
const MAX_PAGES = 10_000

export type BookOrbitAnnotation = ReturnType<typeof parseAnnotation>
export function parseAnnotation(value: unknown) {
  const annotation = record(value)
  return {
    id: id(annotation.id),
    bookId: id(annotation.bookId),
    cfi: optionalString(annotation.cfi),
    text: string(annotation.text),
    color: string(annotation.color),
    note: optionalString(annotation.note),
    updatedAt: optionalString(annotation.updatedAt),
    positionStatus: optionalString(annotation.positionStatus),
  }
}

export const annotationsPath = (bookId: number): string => `/books/${bookId}/annotations`

/**
 * Returns all annotations of a book. Throws instead of returning a part of them, because a sync deletes the highlights
 * that aren't listed.
 */
export async function listAnnotations(
  client: BookOrbitClient,
  bookId: number,
): Promise<BookOrbitAnnotation[]> {
  const listed = new Map<number, BookOrbitAnnotation>()
  let firstTotal: number | undefined
  for (let page = 1; page <= MAX_PAGES; page++) {
    const answer = record(
      await client.json(
        `${annotationsPath(bookId)}?page=${page}&pageSize=${PAGE_SIZE}&sortBy=createdAt&sortDir=asc`,
      ),
    )
    const items = array(answer.items).map(parseAnnotation)
    const { total } = answer
    if (!isCount(total) || answer.page !== page) fail('Invalid BookOrbit annotation page.')
    firstTotal ??= total
    const count = listed.size + items.length
    for (const item of items) if (item.bookId === bookId) listed.set(item.id, item)
    if (total !== firstTotal || items.length > PAGE_SIZE || count > total || listed.size !== count)
      fail('BookOrbit annotations changed during sync. Try again.')
    if (count === total) return [...listed.values()]
    if (!items.length) fail('Incomplete BookOrbit annotation response.')
  }
  return fail('BookOrbit annotation listing is too large.')
}

/** Returns the index of the chapter to which a CFI or a range of them refers. */
export function annotationSpine(cfi: string | null): number | null {
  const step = Number(/^epubcfi\(\/6\/(\d+)(?:\[(?:\^.|[^\]^])*\])?!/.exec(cfi ?? '')?.[1])
  return step >= 2 && step % 2 === 0 ? step / 2 - 1 : null
}

const channels = (hex: string) => [1, 3, 5].map((at) => Number.parseInt(hex.slice(at, at + 2), 16))
function distance(a: string, b: string): number {
  const others = channels(b)
  return sum(channels(a).map((value, at) => (value - others[at]!) ** 2))
}
/** Converts the server's colour, which is a name or a value such as "#38BDF8". */
export function toLocalColor(color: string): string {
  if (color === 'purple') return 'magenta'
  if (/^#[\da-f]{6}$/i.test(color))
    return minBy(HIGHLIGHT_COLORS, ({ swatch }) => distance(swatch, color))!.key
  return HIGHLIGHT_COLORS.find(({ key }) => key === color)?.key ?? 'yellow'
}
/** Converts a colour for the server. If `held`, the server's colour, looks the same here, it is sent back unchanged. */
export function toServerColor(color: string, held?: string): string {
  if (held && toLocalColor(held) === color) return held
  return color === 'magenta' ? 'purple' : color
}
