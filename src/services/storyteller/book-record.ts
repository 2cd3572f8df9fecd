import { logger } from '#app/core/logging/logger.ts'
import { normalizeAsin, parseIsbn13 } from '#app/database/books/identifiers.ts'
import { isRecord } from '#app/lib/json/is-record.ts'

type Named = { uuid: string; name: string }
type Person = Named & { fileAs?: string | null }

export type StorytellerAsset = {
  uuid: string
  /** Numbers may be sent as text. */
  fileSize?: number | string | null
  duration?: number | string | null
  filepath?: string | null
  identifiers?: unknown
  /** The server has a record of the file but can't find it. */
  missing?: boolean | number | null
}
type StorytellerReadaloud = StorytellerAsset & {
  /** "CREATED", "QUEUED", "PROCESSING", "ALIGNED", "ERROR" or "STOPPED". */
  status?: string | null
  currentStage?: string | null
  stageProgress?: number | null
  queuePosition?: number | null
}

/** One book as a Storyteller server or the hosted service describes it. */
export type StorytellerBook = {
  uuid: string
  /** The book's id on older servers. */
  id?: number | null
  title: string
  subtitle?: string | null
  description?: string | null
  language?: string | null
  publicationDate?: string | null
  rating?: number | null
  alignedAt?: string | null
  alignedByStorytellerVersion?: string | null
  alignedWith?: string | null
  createdAt?: string
  updatedAt?: string
  status?: { uuid?: string; name: string } | null
  ebook?: StorytellerAsset | null
  audiobook?: StorytellerAsset | null
  readaloud?: StorytellerReadaloud | null
  authors: Person[]
  narrators: Person[]
  creators: (Person & { role?: string | null })[]
  series: (Named & { featured?: boolean | number | null; position?: number | null })[]
  tags: Named[]
  identifiers?: unknown
}

const RELATION_LISTS = ['authors', 'narrators', 'creators', 'series', 'tags']
/** Checks the fields that the import needs. */
export const isStorytellerBook = (value: unknown): value is StorytellerBook =>
  isRecord(value) &&
  typeof value.uuid === 'string' &&
  typeof value.title === 'string' &&
  RELATION_LISTS.every((list) => Array.isArray(value[list]))

function positiveNumber(value: unknown): number | null {
  const number = Number(value)
  return Number.isFinite(number) && number > 0 ? number : null
}

export function storytellerEbookFacts(asset: StorytellerAsset | null | undefined) {
  const size = positiveNumber(asset?.fileSize)
  const name = typeof asset?.filepath === 'string' ? asset.filepath.split('/').findLast(Boolean) : undefined
  return { fileSizeBytes: size && Math.round(size), sourceFilename: name?.includes('.') ? name : null }
}
export const storytellerAssetFacts = (asset: StorytellerAsset | null | undefined) => ({
  ...storytellerEbookFacts(asset),
  durationSeconds: positiveNumber(asset?.duration),
})

function identifierKind(identifier: Record<string, unknown>): unknown {
  const type = isRecord(identifier.type) ? identifier.type : {}
  return identifier.kind ?? identifier.name ?? type.kind ?? type.name
}

let warnedOfShape = false
/** Returns the first valid ISBN and ASIN of the book or else of one of its files. */
export function storytellerIdentifiers(book: StorytellerBook): {
  isbn13: string | null
  asin: string | null
} {
  const found: { isbn13: string | null; asin: string | null } = { isbn13: null, asin: null }
  const identifiers = [book, book.ebook, book.readaloud, book.audiobook].flatMap((owner): unknown[] =>
    Array.isArray(owner?.identifiers) ? owner.identifiers : [],
  )
  for (const identifier of identifiers) {
    if (!isRecord(identifier) || typeof identifier.value !== 'string') continue
    const kind = identifierKind(identifier)
    if (typeof kind !== 'string') {
      if (!warnedOfShape)
        logger.warn(
          `[storyteller] unrecognised identifier shape, ignoring: ${JSON.stringify(identifier).slice(0, 200)}`,
        )
      warnedOfShape = true
    } else if (/isbn/i.test(kind)) found.isbn13 ??= parseIsbn13(identifier.value)
    else if (/asin|audible/i.test(kind)) found.asin ??= normalizeAsin(identifier.value)
  }
  return found
}
export const hasStorytellerIdentifier = (book: StorytellerBook): boolean =>
  Object.values(storytellerIdentifiers(book)).some(Boolean)

/** Returns whether the record contains the size or the length of any of its files. */
export const hasArtifactFacts = ({ ebook, audiobook, readaloud }: StorytellerBook): boolean =>
  [ebook?.fileSize, audiobook?.fileSize, audiobook?.duration, readaloud?.fileSize, readaloud?.duration].some(
    positiveNumber,
  )
