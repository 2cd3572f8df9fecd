import { uniqBy } from 'es-toolkit/array'
import { decodeTwiceEscaped } from '#app/lib/markup.ts'
import { isSearchTemplate, resolveSearchTemplate, resolveUrl } from './addresses.ts'
import type { OpdsDcMetadata, OpdsFeedInput, OpdsLink, OpdsRawEntry } from './atom.ts'
import type { OpdsEntryLoan } from './loan-links.ts'
import {
  ACQUISITION_RELS,
  type AcquisitionRel,
  CRAWLABLE_REL,
  IMAGE_RELS,
  THUMBNAIL_RELS,
} from './relations.ts'

export type OpdsAcquisitionLink = {
  href: string
  type: string
  rel: AcquisitionRel
  sizeBytes: number | null
}
export type OpdsNavigationEntry = { id: string; title: string; href: string; updated?: string }
export type OpdsEntry = {
  id: string
  title: string
  author?: string
  authors: string[]
  summary?: string
  updated?: string
  imageUrl?: string
  thumbnailUrl?: string
  acquisitionLinks: OpdsAcquisitionLink[]
  dcMetadata: OpdsDcMetadata
  loan?: OpdsEntryLoan
}
type OpdsPagination = Partial<Record<'nextHref' | 'previousHref' | 'firstHref' | 'lastHref', string>>
export type OpdsFeedResult = {
  id: string
  title: string
  pagination: OpdsPagination
  /** The address of an OpenSearch description. */
  searchHref?: string
  /** Some catalogs, such as calibre, link the search template itself and have no description. */
  searchTemplate?: string
  crawlableHref?: string
  authDocumentHref?: string
  shelfHref?: string
} & ({ kind: 'navigation'; entries: OpdsNavigationEntry[] } | { kind: 'acquisition'; entries: OpdsEntry[] })

type Book = { raw: OpdsRawEntry; links: OpdsAcquisitionLink[] }

const addressOf = (link: OpdsLink | undefined, baseUrl: string) =>
  link?.href ? resolveUrl(link.href, baseUrl) : undefined
const hasRel = (name: string) => (link: OpdsLink) => link.rel === name
/** Returns the links with the first of these names that has any. */
const findRel = (links: OpdsLink[], names: readonly string[]) =>
  names.map((name) => links.find(hasRel(name))).find(Boolean)
const linkKey = ({ href, type }: OpdsAcquisitionLink) => `${href}|${type}`

const isSubsectionLink = ({ rel, type = '' }: OpdsLink) =>
  rel === 'subsection' ||
  ((rel === '' || rel === 'alternate') &&
    type.startsWith('application/atom+xml') &&
    type.includes('profile=opds-catalog'))

/** Catalogs that are older than the OPDS profile link their sections like this. */
const isPlainFeedLink = ({ rel, type }: OpdsLink) => !rel && type === 'application/atom+xml'

function readAcquisitionLinks(entry: OpdsRawEntry, baseUrl: string): OpdsAcquisitionLink[] {
  const links = new Map<string, OpdsAcquisitionLink>()
  for (const { rel: relation, href, type, length = 0 } of entry.links) {
    const rel = ACQUISITION_RELS.get(relation)
    if (!rel || !type) continue
    const sizeBytes = Number.isFinite(length) && length > 0 ? length : null
    const link = { href: resolveUrl(href, baseUrl), type, rel, sizeBytes }
    const kept = links.get(linkKey(link))
    if (!kept || (kept.rel === 'acquisition' && rel !== 'acquisition')) links.set(linkKey(link), link)
  }
  return [...links.values()]
}

/** Some servers list a book twice under one id, once as a "continue reading" item. */
function collapseRepeats(books: Book[]): Book[] {
  const removed = new Set<Book>()
  for (const group of Map.groupBy(books, ({ raw }) => raw.id).values()) {
    if (group.length < 2) continue
    const hrefs = group.flatMap(({ links }) => [...new Set(links.map(({ href }) => href))])
    const uses = Map.groupBy(hrefs, (href) => href)
    const repeats = group.filter(({ links }) => links.some(({ href }) => uses.get(href)!.length > 1))
    const keeper =
      repeats.findLast(({ raw }) => !/^\s*continue reading from:/i.test(raw.title)) ?? repeats.at(-1)
    for (const book of repeats) if (book !== keeper) removed.add(book)
  }
  return books.filter((book) => !removed.has(book))
}

/** Other servers list a book once for each format. */
function groupKey({ raw: { id, title, author = '' } }: Book): string {
  const bareId = id.replace(/:(epub|kepub|kobo|mobi|pdf|azw3?|fb2|cbz|cbr|txt)$/i, '')
  return bareId === id ? `title-author:${title.trim().toLowerCase()}|${author.trim().toLowerCase()}` : bareId
}

function mergeGroup(group: Book[], baseUrl: string): OpdsEntry {
  const { id, title, author, authors, summary, updated, links, dcMetadata } = group[0]!.raw
  return {
    id,
    title: decodeTwiceEscaped(title),
    author: author ? decodeTwiceEscaped(author) : undefined,
    authors: authors.map(decodeTwiceEscaped),
    summary: summary ? decodeTwiceEscaped(summary) : undefined,
    updated,
    imageUrl: addressOf(findRel(links, IMAGE_RELS), baseUrl),
    thumbnailUrl: addressOf(findRel(links, THUMBNAIL_RELS), baseUrl),
    acquisitionLinks: uniqBy(
      group.flatMap((book) => book.links),
      linkKey,
    ),
    dcMetadata,
  }
}

function readPageLinks(links: OpdsLink[], baseUrl: string) {
  const last = (rel: string) => addressOf(links.findLast(hasRel(rel)), baseUrl)
  const searches = links.filter(hasRel('search'))
  const description = searches.find(({ type }) => type === 'application/opensearchdescription+xml')
  const template = searches.find(({ type, href }) => type?.includes('atom+xml') && isSearchTemplate(href))
  return {
    pagination: {
      nextHref: last('next'),
      previousHref: last('previous') ?? last('prev'),
      firstHref: last('first'),
      lastHref: last('last'),
    },
    searchHref: addressOf(description, baseUrl),
    searchTemplate: template && resolveSearchTemplate(template.href, baseUrl),
    crawlableHref: addressOf(links.find(hasRel(CRAWLABLE_REL)), baseUrl),
  }
}

/** Converts a feed. A page that contains a book is a list of books, and its sections are dropped. */
export function adaptFeedToResult(input: OpdsFeedInput, baseUrl: string): OpdsFeedResult {
  const page = {
    id: input.id,
    title: decodeTwiceEscaped(input.title),
    ...readPageLinks(input.links, baseUrl),
  }
  const books = input.entries
    .map((raw) => ({ raw, links: readAcquisitionLinks(raw, baseUrl) }))
    .filter(({ links }) => links.length)
  if (books.length) {
    const groups = [...Map.groupBy(collapseRepeats(books), groupKey).values()]
    return { ...page, kind: 'acquisition', entries: groups.map((group) => mergeGroup(group, baseUrl)) }
  }
  const sections = input.entries.flatMap(({ id, title, updated, links }) => {
    const href = addressOf(links.find(isSubsectionLink) ?? links.find(isPlainFeedLink), baseUrl)
    return href ? [{ id, title: decodeTwiceEscaped(title), href, updated }] : []
  })
  return !sections.length && input.kind === 'acquisition'
    ? { ...page, kind: 'acquisition', entries: [] }
    : { ...page, kind: 'navigation', entries: sections }
}
