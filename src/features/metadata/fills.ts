import { isPlaceholderTitle } from '#app/database/books/placeholder-titles.ts'
import type { CoverFormat } from './covers.ts'
import {
  type DraftSeries,
  EDITABLE_IDENTIFIER_KINDS,
  isEmptyValue,
  joinNames,
  type MetadataDraft,
  type MetadataEditAdapter,
} from './draft.ts'

/** What a metadata service knows of a book. */
export type MetadataFill = Record<
  'title' | 'subtitle' | 'description' | 'releaseDate' | 'isbn13' | 'asin' | 'language' | 'publisher',
  string | null
> & {
  authors: string[]
  narrators: string[]
  series: DraftSeries[]
  pages: number | null
  coverUrls: Record<CoverFormat, string | null>
  editionId: number | null
}

/** Whether the user's account with this service can fill a form. Null without an account. */
export function hardcoverFillAvailability(
  accounts: readonly { provider: string; state: string }[],
  provider: string,
): 'ready' | 'needs-sign-in' | null {
  const own = accounts.filter((account) => account.provider === provider)
  if (!own.length) return null
  return own.some(({ state }) => state === 'linked') ? 'ready' : 'needs-sign-in'
}

const PROPOSED_FIELDS = [
  ['title', 'Title'],
  ['subtitle', 'Subtitle'],
  ['authors', 'Authors'],
  ['narrators', 'Narrators'],
  ['series', 'Series'],
  ['publicationDate', 'Published'],
  ['publisher', 'Publisher'],
  ['description', 'Description'],
] as const
type ProposedField = (typeof PROPOSED_FIELDS)[number][0]
export type FillKey = ProposedField | 'identifiers'
export type FillProposalRow = { key: FillKey; label: string; current: string; proposed: string }

const IDENTIFIER_LABELS = {
  'isbn-13': 'ISBN-13',
  asin: 'Kindle ASIN',
  audible: 'Audible ASIN',
  'hardcover-edition-id': 'Hardcover edition',
}

/** The place that is edited, and what it can hold. */
type Place = Pick<MetadataEditAdapter, 'supports' | 'dateShape'>
function withValues(
  draft: MetadataDraft,
  values: Pick<MetadataDraft, ProposedField>,
  { supports, dateShape }: Place,
) {
  const next = { ...draft }
  for (const [field] of PROPOSED_FIELDS)
    if (
      supports.has(field) &&
      !isEmptyValue(values[field]) &&
      (field !== 'publicationDate' || dateShape.test(values.publicationDate))
    )
      Object.assign(next, { [field]: values[field] })
  return next
}

export function draftWithFill(
  draft: MetadataDraft,
  fill: MetadataFill,
  { hasAudio, ...place }: Place & { hasAudio: boolean },
): MetadataDraft {
  const { supports } = place
  const identifiers = { ...draft.identifiers }
  const asinKind = hasAudio && supports.has('audible') ? 'audible' : 'asin'
  if (fill.isbn13 && supports.has('isbn-13')) identifiers['isbn-13'] = fill.isbn13
  if (fill.asin && supports.has(asinKind)) identifiers[asinKind] = fill.asin
  if (fill.editionId !== null && supports.has('hardcover-edition-id'))
    identifiers['hardcover-edition-id'] = String(fill.editionId)
  const values = {
    title: fill.title ?? '',
    subtitle: fill.subtitle ?? '',
    authors: joinNames(fill.authors),
    narrators: joinNames(fill.narrators),
    series: fill.series,
    publicationDate: fill.releaseDate ?? '',
    publisher: fill.publisher ?? '',
    description: fill.description ?? '',
  }
  return { ...withValues(draft, values, place), identifiers }
}

export const draftFromSource = (draft: MetadataDraft, other: MetadataDraft, place: Place): MetadataDraft =>
  withValues(draft, { ...other, title: isPlaceholderTitle(other.title) ? '' : other.title }, place)

/** A blank identifier of `next` never clears one of the draft. */
export function applyFill(
  draft: MetadataDraft,
  next: MetadataDraft,
  keys: readonly FillKey[],
): MetadataDraft {
  const filled = { ...draft, identifiers: { ...draft.identifiers } }
  for (const key of keys) if (key !== 'identifiers') Object.assign(filled, { [key]: next[key] })
  if (keys.includes('identifiers'))
    for (const kind of EDITABLE_IDENTIFIER_KINDS)
      if (next.identifiers[kind].trim()) filled.identifiers[kind] = next.identifiers[kind]
  return filled
}

function displayText(draft: MetadataDraft, key: FillKey): string {
  if (key === 'series')
    return draft.series
      .map(({ name, position }) => (position === null ? name : `${name} #${position}`))
      .join(', ')
  if (key !== 'identifiers') return draft[key]
  return EDITABLE_IDENTIFIER_KINDS.filter((kind) => draft.identifiers[kind].trim())
    .map((kind) => `${IDENTIFIER_LABELS[kind]} ${draft.identifiers[kind]}`)
    .join(', ')
}

export const fillProposal = (draft: MetadataDraft, next: MetadataDraft): FillProposalRow[] =>
  [...PROPOSED_FIELDS, ['identifiers', 'Identifiers'] as const]
    .map(([key, label]) => ({
      key,
      label,
      current: displayText(draft, key),
      proposed: displayText(applyFill(draft, next, [key]), key),
    }))
    .filter(({ current, proposed }) => current !== proposed)
