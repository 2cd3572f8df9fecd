import { delay } from 'es-toolkit/promise'
import { Parser } from 'htmlparser2'

export type XmlElement = {
  /** The name without its prefix. */
  name: string
  /** The namespace's address, or the prefix if the document doesn't declare it. */
  namespace: string
  attributes: Record<string, string | undefined>
  children: XmlElement[]
  /** The text directly inside the element. */
  text: string
  /** The markup between its tags. Stored only for elements that have children. */
  markup: string
}
type OpenElement = { element: XmlElement; tag: string; tagEnd: number; namespaces: Record<string, string> }

/** How much to parse before other work gets a turn, about 20 ms. */
const CHARACTERS_PER_TURN = 250_000
const MAX_DEPTH = 200

function declareNamespaces(inherited: Record<string, string>, attributes: Record<string, string>) {
  let namespaces = inherited
  for (const name in attributes)
    if (name === 'xmlns' || name.startsWith('xmlns:'))
      namespaces = { ...namespaces, [name.slice('xmlns:'.length)]: attributes[name]! }
  return namespaces
}

/**
 * Returns the root element. Rejects when tags don't nest or the document is cut off, but tolerates the stray "&" and
 * HTML entities that real catalogs contain. Entities that a document defines are never expanded.
 */
export async function parseXml(source: string): Promise<XmlElement> {
  const xml = source.trim()
  if (!xml) throw new Error('XML string cannot be empty')
  const open: OpenElement[] = []
  let root: XmlElement | undefined
  const invalid = (reason: string) =>
    new Error(`Invalid XML: ${reason} at line ${xml.slice(0, parser.startIndex).split('\n').length}`)

  const parser: Parser = new Parser(
    {
      onopentag(tag, attributes) {
        if (open.length >= MAX_DEPTH) throw invalid('elements are nested too deeply')
        const parent = open.at(-1)
        const namespaces = declareNamespaces(parent?.namespaces ?? {}, attributes)
        const colon = tag.indexOf(':')
        const prefix = tag.slice(0, Math.max(colon, 0))
        const namespace = namespaces[prefix] ?? prefix
        const element = {
          name: tag.slice(colon + 1),
          namespace,
          attributes,
          children: [],
          text: '',
          markup: '',
        }
        parent?.element.children.push(element)
        root ??= element
        open.push({ element, tag, tagEnd: parser.endIndex, namespaces })
      },
      ontext(text) {
        const current = open.at(-1)
        if (current) current.element.text += text
      },
      onclosetag(tag, isImplied) {
        const current = open.pop()
        const isSelfClosing = current?.tagEnd === parser.endIndex
        if (!current || (isImplied && !isSelfClosing)) throw invalid(`unclosed tag '${tag}'`)
        if (current.element.children.length)
          current.element.markup = xml.slice(current.tagEnd + 1, parser.startIndex)
      },
    },
    { xmlMode: true },
  )
  for (let start = 0; start < xml.length; start += CHARACTERS_PER_TURN) {
    if (start) await delay(0)
    parser.write(xml.slice(start, start + CHARACTERS_PER_TURN))
  }
  parser.end()
  if (!root) throw new Error('Invalid XML: no element found at line 1')
  return root
}

/** In any namespace. */
export const childrenNamed = (parent: XmlElement, name: string): XmlElement[] =>
  parent.children.filter((child) => child.name === name)
