import { decodeJsonObject } from '#app/database/json-columns.ts'
import type { ServerProvider } from '#app/database/schema.ts'
import { numberOrNull } from '#app/lib/json/loose-json.ts'

export type SerialKind = 'patreon' | 'royalroad'
export const ROYAL_ROAD_IDENTIFIER_PREFIX = 'royalroad-fiction-'

type KindFields = {
  serverProvider?: ServerProvider | null
  podcast?: unknown
  isRoyalRoad?: boolean | number | null
}

/** `identifier` is that of the EPUB. */
export function serialKindOf(book: {
  serverProvider?: ServerProvider | null
  identifier?: string | null
}): SerialKind | null {
  if (book.serverProvider === 'patreon_manual') return 'patreon'
  return book.identifier?.startsWith(ROYAL_ROAD_IDENTIFIER_PREFIX) ? 'royalroad' : null
}

export const isSerial = (book: KindFields): boolean =>
  book.serverProvider === 'patreon_manual' || !!book.isRoyalRoad
export const posterShapeOf = (book: KindFields): 'square' | 'cover' =>
  book.podcast || book.serverProvider === 'patreon_manual' ? 'square' : 'cover'

export function serialChapterCounts(
  book: KindFields & { serialChapters?: unknown; status?: { name: string } | null },
): { read: number; total: number } | null {
  const counts = isSerial(book) ? decodeJsonObject(book.serialChapters) : null
  const total = numberOrNull(counts?.total)
  if (total === null || total <= 0) return null
  const current = book.status?.name === 'Completed' ? total : (numberOrNull(counts?.current) ?? 0)
  return { read: Math.max(0, Math.min(current, total)), total }
}

/** Each chapter keeps its index in the given list. */
export function orderChapters<Chapter>(chapters: readonly Chapter[], order: string | null | undefined) {
  const indexed = chapters.map((chapter, index) => ({ chapter, index }))
  return order === 'newest' ? indexed.toReversed() : indexed
}

const sourceParagraphTag = '<p class="source-link">'
export const escapeHtml = (text: string) =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;').replaceAll('"', '&quot;')

export const sourceLinkParagraph = (url: string, label: string): string =>
  `${sourceParagraphTag}<a href="${escapeHtml(url)}">${escapeHtml(label)}</a></p>`

/** Returns the description with exactly one source paragraph at its start. */
export function withSourceLink(html: string | null, url: string, label: string): string {
  const paragraph = sourceLinkParagraph(url, label)
  if (!html?.startsWith(sourceParagraphTag)) return paragraph + (html ?? '')
  const end = html.indexOf('</p>')
  return end < 0 ? paragraph : paragraph + html.slice(end + '</p>'.length)
}
