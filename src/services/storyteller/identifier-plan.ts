import { uniqBy } from 'es-toolkit/array'
import { BOOK_FORMATS } from '#app/database/book-formats.ts'
import { normalizeAsin, parseIsbn13 } from '#app/database/books/identifiers.ts'
import type { BookFormat } from '#app/database/schema.ts'
import { isRecord } from '#app/lib/is-record.ts'
import { recordsOf } from '#app/lib/loose-json.ts'

/** A local copy from which a format was uploaded. */
export type IdentifierHolder = { format: BookFormat; isbn13: string | null; asin: string | null }
/** `format` is where it is stored on the server: null means the book itself. */
export type IdentifierAddition = { kind: string; value: string; format: BookFormat | null }
type IdentifierRelation = { identifierTypeUuid: string; value: string } & Partial<
  Record<`${BookFormat}Uuid`, string>
>
export type IdentifierWritePlan =
  | { kind: 'skip'; reason: 'not-a-book' | 'external-data' | 'nothing-new' }
  | { kind: 'write'; identifiers: IdentifierRelation[]; added: IdentifierAddition[] }

type Level = { format: BookFormat | null; key: Partial<IdentifierRelation>; identifiers: unknown }

export const uploadIdentifierAdditions = (holders: readonly IdentifierHolder[]): IdentifierAddition[] =>
  holders.flatMap(({ format, isbn13, asin }) => [
    ...(isbn13 ? [{ kind: 'isbn-13', value: isbn13, format }] : []),
    ...(asin ? [{ kind: format === 'audiobook' ? 'audible' : 'asin', value: asin, format }] : []),
  ])

function normalizeValue(kind: string, value: string): string {
  if (kind === 'isbn-13') return parseIsbn13(value) ?? value.trim()
  if (kind === 'asin' || kind === 'audible') return normalizeAsin(value) ?? value.trim().toUpperCase()
  return value.trim()
}

/**
 * Plans the identifiers to send. The server replaces a book's whole list, so the plan contains all existing ones and
 * only adds to them.
 */
export function planIdentifierWrite(
  book: unknown,
  types: unknown,
  additions: readonly IdentifierAddition[],
): IdentifierWritePlan {
  if (!isRecord(book)) return { kind: 'skip', reason: 'not-a-book' }
  if (Array.isArray(book.externalData) && book.externalData.length)
    return { kind: 'skip', reason: 'external-data' }

  const typeUuids = new Map(
    recordsOf(types).flatMap(({ kind, uuid }) => (typeof uuid === 'string' ? [[kind, uuid] as const] : [])),
  )
  const bookLevel: Level = { format: null, key: {}, identifiers: book.identifiers }
  const levels = BOOK_FORMATS.flatMap((format): Level[] => {
    const asset = book[format]
    if (!isRecord(asset) || typeof asset.uuid !== 'string') return []
    return [{ format, key: { [`${format}Uuid`]: asset.uuid }, identifiers: asset.identifiers }]
  })
  const held = [bookLevel, ...levels].flatMap((level) =>
    recordsOf(level.identifiers).flatMap(({ uuid, kind, value }) =>
      typeof uuid === 'string' && typeof value === 'string' ? [{ typeUuid: uuid, kind, value, level }] : [],
    ),
  )

  const added: IdentifierAddition[] = []
  for (const { kind, format, ...offered } of additions) {
    const typeUuid = typeUuids.get(kind)
    const value = normalizeValue(kind, offered.value)
    const level = levels.find((each) => each.format === format) ?? bookLevel
    const isTaken = held.some(
      (other) =>
        other.kind === kind && (other.level === level || normalizeValue(kind, other.value) === value),
    )
    if (!typeUuid || !value || isTaken) continue
    held.push({ typeUuid, kind, value, level })
    added.push({ kind, value, format: level.format })
  }
  if (!added.length) return { kind: 'skip', reason: 'nothing-new' }
  const relations = held.map(({ typeUuid, value, level }) => ({
    identifierTypeUuid: typeUuid,
    value,
    ...level.key,
  }))
  return { kind: 'write', identifiers: uniqBy(relations, (relation) => JSON.stringify(relation)), added }
}
