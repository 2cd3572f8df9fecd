import { DomUtils, parseDocument } from 'htmlparser2'
import { followLink } from './hrefs.ts'

/* Reads the order of an EPUB's chapters where the device host hasn't opened the book. */

export type Node = ReturnType<typeof parseDocument>['children'][number]
export type Element = ReturnType<typeof DomUtils.findAll>[number]
/** Returns the text of a file by its path in the book, or null. */
export type ReadBookFile = (path: string) => Promise<string | null>

export const bookPath = (href: string, from = ''): string => followLink(from, href)?.href ?? href

/** Also decodes HTML's named entities, which are allowed in XHTML but unknown to the XML mode. */
export const parseXhtml = (xml: string) =>
  parseDocument(
    xml.replace(/&(?!(?:amp|lt|gt|quot|apos);)[a-z][a-z\d]*;/gi, (entity) =>
      DomUtils.textContent(parseDocument(entity)).replace(/./gsu, (letter) => `&#${letter.codePointAt(0)};`),
    ),
    { xmlMode: true },
  ).children
export const named = (name: string) => (element: Element) =>
  element.name.split(':').at(-1)?.toLowerCase() === name
const findAll = (name: string, nodes: Node[]) => DomUtils.findAll(named(name), nodes)

/** Returns the paths of the spine's files. Empty when the package document is missing or names an unknown item. */
export async function spinePaths(read: ReadBookFile): Promise<string[]> {
  const rootFile = findAll('rootfile', parseXhtml((await read('META-INF/container.xml')) ?? ''))[0]?.attribs[
    'full-path'
  ]
  if (!rootFile) return []
  const opfPath = bookPath(rootFile)
  const opf = parseXhtml((await read(opfPath)) ?? '')
  const hrefs = new Map(findAll('item', opf).map(({ attribs }) => [attribs.id, attribs.href]))
  const spine = findAll('itemref', findAll('spine', opf).slice(0, 1)).map(({ attribs }) =>
    hrefs.get(attribs.idref),
  )
  return spine.every((href) => href !== undefined) ? spine.map((href) => bookPath(href, opfPath)) : []
}
