import { uniqBy } from 'es-toolkit/array'
import { decodeTwiceEscaped } from '#app/lib/text/markup.ts'
import { isSearchTemplate, resolveSearchTemplate, resolveUrl } from './addresses.ts'
import type { OpdsDcMetadata, OpdsFeedInput, OpdsLink, OpdsRawEntry } from './atom.ts'
import type { OpdsEntryLoan } from './loan-links.ts'
import {
  ACQUISITION_RELS,
  type AcquisitionRel,
  CRAWLABLE_REL,
  IMAGE_RELS,
  SECTION_RELS,
  THUMBNAIL_RELS,
} from './relations.ts'

export type OpdsAcquisitionLink = {
  href: string
  type: string
  rel: AcquisitionRel
  sizeBytes: number | null
}
export type OpdsNavigationEntry = {
  id: string
  title: string
  href: string
  /** What the link says about the section, such as that it holds the newest books. */
  rel: string
  updated?: string
}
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
export type OpdsFeedResult = {
  id: string
  title: string
  /** The address after redirects. */
  address: string
  /** The address of the next page. */
  nextHref?: string
  /** The address of an OpenSearch description. */
  searchHref?: string
  /** Some catalogs, such as calibre, link the search template itself and have no description. */
  searchTemplate?: string
  crawlableHref?: string
} & ({ kind: 'navigation'; entries: OpdsNavigationEntry[] } | { kind: 'acquisition'; entries: OpdsEntry[] })

type Book = { raw: OpdsRawEntry; links: OpdsAcquisitionLink[] }

const addressOf = (link: OpdsLink | undefined, baseUrl: string) =>
  link?.href ? resolveUrl(link.href, baseUrl) : undefined
const hasRel = (name: string) => (link: OpdsLink) => link.rel === name
/** Returns the links with the first of these names that has any. */
const findRel = (links: OpdsLink[], names: readonly string[]) =>
  names.map((name) => links.find(hasRel(name))).find(Boolean)
const linkKey = ({ href, type }: OpdsAcquisitionLink) => `${href}|${type}`

/** Feeds to which an entry links for other reasons than that it stands for them. */
const NO_SECTION = /^(?:self|start|up|related|search|next|prev(?:ious)?|first|last)$/
const isFeedLink = ({ rel, type = '' }: OpdsLink) =>
  !NO_SECTION.test(rel) &&
  /^application\/atom\+xml/i.test(type) &&
  /profile=opds-catalog/i.test(type) &&
  !/type=entry/i.test(type)
/** Catalogs that are older than the OPDS profile link their sections like this. */
const isPlainFeedLink = ({ rel, type }: OpdsLink) =>
  (!rel || rel.startsWith(SECTION_RELS)) && type === 'application/atom+xml'
const findSectionLink = (links: OpdsLink[]) =>
  links.find(hasRel('subsection')) ?? links.find(isFeedLink) ?? links.find(isPlainFeedLink)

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

/** Returns whether both have a file of the same type, but not the same file. */
const isOtherEdition = (a: Book, b: Book) =>
  a.links.some((link) => b.links.some(({ type, href }) => type === link.type && href !== link.href))

/** Other servers list a book once for each format. Two editions with one title have the same formats. */
function groupFormats(books: readonly Book[]): Book[][] {
  const groups = new Map<string, Book[][]>()
  for (const book of books) {
    const { id, title, author = '' } = book.raw
    const bareId = id.replace(/:(epub|kepub|kobo|mobi|pdf|azw3?|fb2|cbz|cbr|txt)$/i, '')
    const hasFormatInId = bareId !== id
    const key = hasFormatInId
      ? bareId
      : `title-author:${title.trim().toLowerCase()}|${author.trim().toLowerCase()}`
    const alike = groups.get(key) ?? []
    groups.set(key, alike)
    const group = alike.find(
      (others) => hasFormatInId || !others.some((other) => isOtherEdition(book, other)),
    )
    if (group) group.push(book)
    else alike.push([book])
  }
  return [...groups.values()].flat()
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
  const searches = links.filter(hasRel('search'))
  const description = searches.find(({ type }) => type === 'application/opensearchdescription+xml')
  const template = searches.find(({ type, href }) => type?.includes('atom+xml') && isSearchTemplate(href))
  return {
    nextHref: addressOf(links.findLast(hasRel('next')), baseUrl),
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
    address: baseUrl,
    ...readPageLinks(input.links, baseUrl),
  }
  const books = input.entries
    .map((raw) => ({ raw, links: readAcquisitionLinks(raw, baseUrl) }))
    .filter(({ links }) => links.length)
  if (books.length) {
    const groups = groupFormats(collapseRepeats(books))
    return { ...page, kind: 'acquisition', entries: groups.map((group) => mergeGroup(group, baseUrl)) }
  }
  const sections = input.entries.flatMap(({ id, title, updated, links }) => {
    const link = findSectionLink(links)
    const href = addressOf(link, baseUrl)
    return href ? [{ id, title: decodeTwiceEscaped(title), href, rel: link!.rel, updated }] : []
  })
  return !sections.length && input.kind === 'acquisition'
    ? { ...page, kind: 'acquisition', entries: [] }
    : { ...page, kind: 'navigation', entries: sections }
}
