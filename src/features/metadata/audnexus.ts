import { audnexusUrl } from '#app/core/build-flags.ts'
import { normalizeAsin, parseIsbn13 } from '#app/database/books/identifiers.ts'
import { namesOf, recordOf, stringOf } from '#app/lib/json/loose-json.ts'
import { descriptionFromServer } from '#app/lib/text/description.ts'
import { deviceFetch } from '#app/platform/network.ts'
import { parsePosition, trimmedOrNull } from './draft.ts'
import type { MetadataFill } from './fills.ts'

const TIMEOUT_MS = 20_000
const text = (value: unknown) => trimmedOrNull(stringOf(value))
const names = (value: unknown) => namesOf(value).flatMap((name) => text(name) ?? [])

export function parseAudnexusBook(json: unknown): MetadataFill | null {
  const book = recordOf(json)
  const title = text(book.title)
  if (!title) return null
  const summary = text(book.summary)
  const series = recordOf(book.seriesPrimary)
  const seriesName = text(series.name)
  return {
    title,
    subtitle: text(book.subtitle),
    publisher: text(book.publisherName),
    description: summary ? descriptionFromServer(summary) : text(book.description),
    authors: names(book.authors),
    narrators: names(book.narrators),
    series: seriesName ? [{ name: seriesName, position: parsePosition(series.position) }] : [],
    releaseDate: text(book.releaseDate)?.slice(0, 10) ?? null,
    coverUrls: { ebook: null, audiobook: text(book.image) },
    isbn13: parseIsbn13(text(book.isbn)),
    asin: normalizeAsin(text(book.asin)),
    pages: null,
    language: null,
    editionId: null,
  }
}

/** Null when the service doesn't know the ASIN. */
export async function fetchAudnexusFill(asin: string): Promise<MetadataFill | null> {
  const response = await deviceFetch(`${audnexusUrl()}/books/${encodeURIComponent(asin)}?region=us`, {
    headers: { Accept: 'application/json' },
    signal: AbortSignal.timeout(TIMEOUT_MS),
  })
  if (response.status === 404) return null
  const body: unknown = await response.json().catch(() => null)
  if (response.ok) return parseAudnexusBook(body)
  throw new Error(text(recordOf(recordOf(body).error).message) ?? `Audnexus answered ${response.status}`)
}
