import type { XmlElement } from './xml.ts'

type OpdsFeedKind = 'navigation' | 'acquisition'
export type OpdsLink = { rel: string; href: string; type?: string; title?: string; length?: number }
export type OpdsDcMetadata = { identifiers: string[]; issued?: string; language?: string }
export type OpdsRawEntry = {
  id: string
  title: string
  authors: string[]
  author?: string
  summary?: string
  updated?: string
  links: OpdsLink[]
  dcMetadata: OpdsDcMetadata
}
export type OpdsFeedInput = {
  id: string
  title: string
  kind?: OpdsFeedKind
  links: OpdsLink[]
  entries: OpdsRawEntry[]
}

const ATOM = ['http://www.w3.org/2005/Atom', 'http://purl.org/atom/ns#', '']
const DC_TERMS = ['http://purl.org/dc/terms/', 'dcterms']
const DC_ELEMENTS = ['http://purl.org/dc/elements/1.1/', 'dc']

export const atomChildren = (parent: XmlElement, name: string, namespaces = ATOM): XmlElement[] =>
  parent.children.filter((child) => child.name === name && namespaces.includes(child.namespace))

/** For an element of type "xhtml", returns the markup inside its div. */
function textOf(element: XmlElement): string {
  const [first] = element.children
  const content = element.attributes.type === 'xhtml' && first?.name === 'div' ? first : element
  return (content.markup || content.text).trim()
}
const texts = (parent: XmlElement, name: string, namespaces = ATOM) =>
  atomChildren(parent, name, namespaces).map(textOf).filter(Boolean)
export const atomText = (parent: XmlElement, name: string): string | undefined => texts(parent, name)[0]

const readLinks = (parent: XmlElement): OpdsLink[] =>
  atomChildren(parent, 'link').map(({ attributes: { rel = '', href = '', type, title, length } }) => ({
    rel: rel.trim(),
    href,
    type,
    title,
    length: length === undefined ? undefined : Number(length),
  }))

function readDublinCore(entry: XmlElement): OpdsDcMetadata {
  const both = (name: string) => [...texts(entry, name, DC_TERMS), ...texts(entry, name, DC_ELEMENTS)]
  return {
    identifiers: [...new Set(both('identifier'))],
    issued: texts(entry, 'issued', DC_TERMS)[0],
    language: both('language')[0],
  }
}

function readEntry(entry: XmlElement): OpdsRawEntry | null {
  const id = atomText(entry, 'id')
  const title = atomText(entry, 'title')
  if (!id || !title) return null
  const authors = atomChildren(entry, 'author').flatMap((author) => atomText(author, 'name') ?? [])
  return {
    id,
    title,
    authors,
    author: authors.join(', ') || undefined,
    summary: atomText(entry, 'summary') ?? atomText(entry, 'content'),
    updated: atomText(entry, 'updated') ?? atomText(entry, 'modified'),
    links: readLinks(entry),
    dcMetadata: readDublinCore(entry),
  }
}

/** Throws when the document is no Atom feed. Entries without an id or a title are skipped. */
export function feedToInput(feed: XmlElement): OpdsFeedInput {
  if (feed.name !== 'feed') throw new Error('Invalid feed format')
  const id = atomText(feed, 'id')
  const title = atomText(feed, 'title')
  if (!id || !title) throw new Error('Feed must have both id and title')
  const links = readLinks(feed)
  const ownType = links.find(({ rel }) => rel === 'self')?.type
  const kind = (['navigation', 'acquisition'] as const).find((each) => ownType?.includes(`kind=${each}`))
  return { id, title, kind, links, entries: atomChildren(feed, 'entry').flatMap((e) => readEntry(e) ?? []) }
}
