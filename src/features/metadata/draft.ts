import { uniq, uniqBy } from 'es-toolkit/array'
import { isEqual } from 'es-toolkit/predicate'
import { normalizeAsin, parseIsbn13 } from '#app/database/books/identifiers.ts'
import { plainDigit } from '#app/lib/text/comparable-text.ts'
import type { AppDispatch } from '#app/store/types.ts'
import type { CoverFormat, PendingCovers } from './covers.ts'

export const BASE_FIELDS = [
  'title',
  'subtitle',
  'authors',
  'narrators',
  'series',
  'description',
  'language',
  'publicationDate',
  'tags',
  'publisher',
] as const
export const EDITABLE_IDENTIFIER_KINDS = ['isbn-13', 'asin', 'audible', 'hardcover-edition-id'] as const
type BaseField = (typeof BASE_FIELDS)[number]
export type IdentifierKind = (typeof EDITABLE_IDENTIFIER_KINDS)[number]
export type MetadataField = BaseField | IdentifierKind

export type DraftSeries = {
  name: string
  position: number | null
  /** What the server has as the position when that is no number, such as "1-3". */
  positionText?: string
}
/** The ISBN and ASIN of one copy of an entry. */
export type FormatIdentifierRow = { bookUuid: string; label: string; isbn13: string; asin: string }
/** What the edit form shows. An empty text means "none"; `joinNames` joins lists of names. */
export type MetadataDraft = Record<Exclude<BaseField, 'series'>, string> & {
  series: DraftSeries[]
  identifiers: Record<IdentifierKind, string>
  formatIdentifiers?: FormatIdentifierRow[]
}
export type FileIdentifier = { kind: string; value: string }
export type LoadedMetadata = {
  original: MetadataDraft
  /** A part of an earlier edit wasn't saved everywhere. Saving sends it again. */
  hasUnsent?: boolean
  /** Shown, never changed. */
  fileIdentifiers: FileIdentifier[]
  hasAudio: boolean
  coverFormats: CoverFormat[]
  hasDeviceChanges?: boolean
}

/** Reads and writes a book's details in one place. Its errors have messages that can be shown to the user. */
export type MetadataEditAdapter = {
  providerName: 'This Device' | 'Storyteller' | 'Audiobookshelf' | 'Plex' | 'BookOrbit' | 'All'
  supports: ReadonlySet<MetadataField>
  /** Given when some supported fields are only shown. */
  writes?: ReadonlySet<MetadataField>
  identifiersNote?: string
  /** It can't hold which book of its series this is. */
  lacksPositions?: true
  tagsLabel: string
  dateLabel: string
  datePlaceholder: string
  /** The dates that it can hold. */
  dateShape: RegExp
  notice?: string
  load: () => Promise<LoadedMetadata>
  save: (
    original: MetadataDraft,
    draft: MetadataDraft,
    dispatch: AppDispatch,
    covers?: PendingCovers,
  ) => Promise<'saved' | 'nothing'>
  /** Missing where `save` takes the covers, too. */
  saveCover?: (covers: PendingCovers, dispatch: AppDispatch) => Promise<void>
  revert?: (dispatch: AppDispatch) => Promise<void>
}
export type Refusal = { error: string }

export const DEFAULT_LABELS = { tagsLabel: 'Tags', dateLabel: 'Published', datePlaceholder: '2024-05-17' }
export const FIELDS_WITHOUT_PUBLISHER = BASE_FIELDS.filter((field) => field !== 'publisher')

export const makeDraft = ({
  identifiers,
  ...fields
}: Partial<Omit<MetadataDraft, 'identifiers'>> & {
  identifiers?: Partial<MetadataDraft['identifiers']>
} = {}): MetadataDraft => ({
  title: '',
  subtitle: '',
  authors: '',
  narrators: '',
  series: [],
  description: '',
  language: '',
  publicationDate: '',
  tags: '',
  publisher: '',
  identifiers: { 'isbn-13': '', asin: '', audible: '', 'hardcover-edition-id': '', ...identifiers },
  ...fields,
})

/**
 * An invisible character (a variation selector) after each comma or semicolon that belongs to a name, as in "Melville,
 * Herman". It is deleted together with the comma.
 */
const PART_OF_NAME = '\uFE0E'
/** Japanese, Chinese and Arabic keyboards have commas and semicolons of their own. */
const separator = /[,，、،;；؛\r\n](?!\uFE0E)/
export function joinNames(names: readonly string[]): string {
  const marked = names.map((name) => name.replace(/[,，、،;；؛]/g, `$&${PART_OF_NAME}`))
  return marked.join(marked.some((name) => name.includes(PART_OF_NAME)) ? '; ' : ', ')
}
/** Returns the names as the library stores them: each once, and é as one character. */
export const splitNames = (text: string): string[] =>
  uniq(text.split(separator).map((name) => name.replaceAll(PART_OF_NAME, '').normalize().trim())).filter(
    Boolean,
  )

export const trimmedOrNull = (text: string): string | null => text.trim() || null
export const isEmptyValue = (value: string | readonly unknown[]): boolean =>
  (typeof value === 'string' ? value.trim() : value).length === 0
/** A position that was typed and can't be read is NaN, and isn't saved. */
export function namedSeries(series: readonly DraftSeries[]): DraftSeries[] {
  const named = uniqBy(
    series.map(({ name, position }) => ({ name: name.trim(), position })),
    ({ name }) => name,
  ).filter(({ name }) => name)
  if (named.some(({ position }) => Number.isNaN(position)))
    throw new InvalidDraftError('The position in the series must be a number like 2 or 2.5.')
  return named
}

const FRACTIONS: Record<string, string> = { '¼': '.25', '½': '.5', '¾': '.75' }
/** Reads the digits of every script. Many languages write "2,5". */
export function parsePosition(value: unknown): number | null {
  const plain =
    typeof value === 'string' && value.trim()
      ? Number(
          value
            .replace(/[¼½¾]/g, (fraction) => FRACTIONS[fraction]!)
            .normalize('NFKC')
            .replace(/\p{Nd}/gu, plainDigit)
            .replace(/[,٫]/, '.'),
        )
      : value
  return typeof plain === 'number' && Number.isFinite(plain) ? plain : null
}

const isIdentifierKind = (field: MetadataField): field is IdentifierKind =>
  EDITABLE_IDENTIFIER_KINDS.some((kind) => kind === field)
export const identifierRowOf = (draft: MetadataDraft, bookUuid?: string): FormatIdentifierRow | undefined =>
  draft.formatIdentifiers?.find((row) => row.bookUuid === bookUuid)

export type FieldValue = string | DraftSeries[]
/** Returns the object and the key under which a draft has a field: ISBN and ASIN can differ between the copies. */
function slotOf(draft: MetadataDraft, field: MetadataField, bookUuid?: string): [object, string] {
  if (!isIdentifierKind(field)) return [draft, field]
  const row = identifierRowOf(draft, bookUuid)
  const key = field === 'isbn-13' ? 'isbn13' : field
  return row && key in row ? [row, key] : [draft.identifiers, field]
}
export function readField(draft: MetadataDraft, field: MetadataField, bookUuid?: string): FieldValue {
  const [holder, key] = slotOf(draft, field, bookUuid)
  return (holder as Record<string, FieldValue>)[key]!
}
/** Changes the draft itself. */
export function writeField(
  draft: MetadataDraft,
  field: MetadataField,
  value: FieldValue,
  bookUuid?: string,
): void {
  const [holder, key] = slotOf(draft, field, bookUuid)
  Object.assign(holder, { [key]: value })
}

/** Returns a test of whether a field differs between two drafts, for one copy. */
export const changeTest =
  (original: MetadataDraft, draft: MetadataDraft, bookUuid?: string) =>
  (field: MetadataField): boolean =>
    !isEqual(readField(original, field, bookUuid), readField(draft, field, bookUuid))

export const changedDraftFields = (original: MetadataDraft, draft: MetadataDraft): string[] =>
  ([...BASE_FIELDS, 'identifiers', 'formatIdentifiers'] as const).filter(
    (key) => !isEqual(original[key], draft[key]),
  )

/** Something typed can't be saved. The message says what. */
export class InvalidDraftError extends Error {}

export function requireTitle(text: string): string {
  if (!text.trim()) throw new InvalidDraftError('A title is required.')
  return text.trim()
}

export const FULL_DATE = /^\d{4}-\d{2}-\d{2}$/
export const YEAR_OR_DATE = /^\d{4}(-\d{2}-\d{2})?$/
export const BAD_YEAR_OR_DATE = 'Published must be a year or a date like 2024-05-17.'

/** Null for a blank text; throws `refusal` for one that `parse` doesn't accept. */
function checked(text: string, parse: (text: string) => string | null, refusal: string): string | null {
  if (!text.trim()) return null
  const value = parse(text.trim())
  if (!value) throw new InvalidDraftError(refusal)
  return value
}
export const checkedDate = (text: string, shape: RegExp, refusal: string): string | null =>
  checked(text, (date) => (shape.test(date) ? date : null), refusal)
export const checkedIsbn = (text: string, refusal = 'That ISBN-13 is not valid.'): string | null =>
  checked(text, parseIsbn13, refusal)
export const checkedAsin = (text: string, refusal = 'That ASIN is not valid.'): string | null =>
  checked(text, normalizeAsin, refusal)
