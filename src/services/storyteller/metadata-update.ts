import { BOOK_FORMATS } from '#app/database/book-formats.ts'
import type { BookFormat } from '#app/database/schema.ts'
import {
  changeTest,
  checkedAsin,
  checkedDate,
  checkedIsbn,
  EDITABLE_IDENTIFIER_KINDS,
  FULL_DATE,
  type IdentifierKind,
  InvalidDraftError,
  makeDraft,
  type MetadataDraft,
  namedSeries,
  requireTitle,
  splitNames,
  joinNames,
  trimmedOrNull,
} from '#app/features/metadata/draft.ts'
import { namesOf, recordOf, recordsOf, stringOf, textOrNull } from '#app/lib/json/loose-json.ts'
import { descriptionFromServer, descriptionToHtml } from '#app/lib/text/description.ts'

type FileReference = Partial<Record<`${BookFormat}Uuid`, string>>
/** `file` is null for an identifier of the whole book. */
type ExistingIdentifier = { typeUuid: string; kind: string; value: string; file: FileReference | null }
/** Each part's value is JSON text. */
export type StorytellerUpdate = { fields: string[]; parts: { name: string; value: string }[] }

const identifiersOf = (holder: unknown, file: FileReference | null): ExistingIdentifier[] =>
  recordsOf(recordOf(holder).identifiers).flatMap(({ uuid, kind, value }) =>
    typeof uuid === 'string' && typeof value === 'string'
      ? [{ typeUuid: uuid, kind: stringOf(kind), value, file }]
      : [],
  )

/** Returns null when the server's book doesn't have this format. */
export function fileOf(book: unknown, format: BookFormat): FileReference | null {
  const { uuid } = recordOf(recordOf(book)[format])
  return typeof uuid === 'string' ? { [`${format}Uuid`]: uuid } : null
}

export const readExistingIdentifiers = (book: unknown): ExistingIdentifier[] => [
  ...identifiersOf(book, null),
  ...BOOK_FORMATS.flatMap((format) => {
    const file = fileOf(book, format)
    return file ? identifiersOf(recordOf(book)[format], file) : []
  }),
]

/** An identifier as the server takes it. Without a file, it belongs to the book itself. */
export type IdentifierRelation = { identifierTypeUuid: string; value: string } & FileReference
export const identifierRelation = ({
  typeUuid,
  value,
  file,
}: Omit<ExistingIdentifier, 'kind'>): IdentifierRelation => ({ identifierTypeUuid: typeUuid, value, ...file })

export const identifierTypeUuid = (types: unknown, kind: string): string | null =>
  textOrNull(recordsOf(types).findLast((type) => type.kind === kind)?.uuid)

export const storytellerMissingFormats = (book: unknown): string[] =>
  BOOK_FORMATS.filter((format) => recordOf(recordOf(book)[format]).missing === true)
export const storytellerIsProcessing = (book: unknown): boolean =>
  ['PROCESSING', 'QUEUED'].includes(stringOf(recordOf(recordOf(book).readaloud).status))

export function draftFromStorytellerBook(answer: unknown): MetadataDraft {
  const book = recordOf(answer)
  const own = identifiersOf(book, null)
  return makeDraft({
    title: stringOf(book.title),
    subtitle: stringOf(book.subtitle),
    authors: joinNames(namesOf(book.authors)),
    narrators: joinNames(namesOf(book.narrators)),
    series: recordsOf(book.series).flatMap(({ name, position }) =>
      typeof name === 'string' ? [{ name, position: typeof position === 'number' ? position : null }] : [],
    ),
    description: descriptionFromServer(stringOf(book.description)),
    language: stringOf(book.language),
    publicationDate: stringOf(book.publicationDate).slice(0, 10),
    tags: joinNames(namesOf(book.tags)),
    identifiers: Object.fromEntries(
      EDITABLE_IDENTIFIER_KINDS.map((kind) => [kind, own.find((one) => one.kind === kind)?.value ?? '']),
    ),
  })
}

const NORMALIZE: Record<IdentifierKind, (text: string) => string | null> = {
  'isbn-13': checkedIsbn,
  asin: checkedAsin,
  audible: checkedAsin,
  'hardcover-edition-id': (text) => text,
}

/** Returns all identifiers, because the server replaces them at once. Those that aren't edited are sent unchanged. */
function allIdentifiers(
  original: MetadataDraft,
  draft: MetadataDraft,
  book: unknown,
  types: unknown,
): object[] {
  const existing = readExistingIdentifiers(book)
  const kept = [
    ...existing.filter(({ file }) => file),
    ...existing.filter(({ file, kind }) => !file && !Object.hasOwn(NORMALIZE, kind)),
  ].map(identifierRelation)
  const edited = EDITABLE_IDENTIFIER_KINDS.filter((kind) => draft.identifiers[kind].trim()).map((kind) => {
    const typeUuid = identifierTypeUuid(types, kind)
    if (!typeUuid) throw new InvalidDraftError(`This server has no ${kind} identifier.`)
    const text = draft.identifiers[kind]
    const value = text === original.identifiers[kind] ? text : NORMALIZE[kind](text)
    return { identifierTypeUuid: typeUuid, value }
  })
  return [...kept, ...edited]
}

function midnightOf(text: string): string | null {
  const refusal = 'Published date must look like 2024-05-17.'
  const day = checkedDate(text, FULL_DATE, refusal)
  if (day && Number.isNaN(Date.parse(day))) throw new InvalidDraftError(refusal)
  return day && new Date(day).toISOString()
}

/** Throws an `InvalidDraftError`. */
export function buildStorytellerUpdate(
  original: MetadataDraft,
  draft: MetadataDraft,
  book: unknown,
  identifierTypes: unknown,
): StorytellerUpdate {
  const changed = changeTest(original, draft)
  const update: StorytellerUpdate = { fields: [], parts: [] }
  function set(name: string, values: readonly unknown[]) {
    update.fields.push(name)
    update.parts.push(...values.map((value) => ({ name, value: JSON.stringify(value) })))
  }
  if (changed('title')) set('title', [requireTitle(draft.title)])
  if (changed('subtitle')) set('subtitle', [trimmedOrNull(draft.subtitle)])
  if (changed('description')) set('description', [trimmedOrNull(descriptionToHtml(draft.description))])
  if (changed('language')) set('language', [trimmedOrNull(draft.language)])
  if (changed('publicationDate')) set('publicationDate', [midnightOf(draft.publicationDate)])
  // The server replaces all creators at once, so both lists are sent
  if (changed('authors') || changed('narrators')) {
    const lists = ['authors', 'narrators'] as const
    // The unedited list is sent as it was received, because splitting it would make two people of "Martin King, Jr."
    for (const list of changed('authors') ? lists : lists.toReversed())
      set(list, changed(list) ? splitNames(draft[list]) : namesOf(recordOf(book)[list]))
    set('creators', [])
  }
  if (changed('series'))
    set(
      'series',
      namedSeries(draft.series).map((series) => ({ ...series, featured: 'true' })),
    )
  if (changed('tags')) set('tags', splitNames(draft.tags))
  if (EDITABLE_IDENTIFIER_KINDS.some(changed))
    set('identifiers', allIdentifiers(original, draft, book, identifierTypes))
  return update
}
