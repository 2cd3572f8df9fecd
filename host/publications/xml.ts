import { DomUtils, Parser, parseDocument } from 'htmlparser2'

/** Names have no prefix, because books mix them up. */
export type Tag = { name: string; attributes: Record<string, string>; children: (Tag | string)[] }

/** The greatest allowed depth, more than any real book has. The parser's time grows with the square of the depth. */
const MAX_DEPTH = 500
/** The maximum length in characters, four times the package document of a book with 50,000 files. */
const MAX_LENGTH = 20_000_000

const withoutPrefix = (name: string) => name.slice(name.indexOf(':') + 1)

/**
 * Replaces HTML's named entities, which many package documents use without declaring them. Entities that a book
 * declares are kept as text.
 */
const withCharacters = (text: string) =>
  text.replace(/&(?!(?:amp|lt|gt|quot|apos);)[a-z]\w{1,30};/gi, (entity) =>
    DomUtils.textContent(parseDocument(entity)),
  )

/** Parses XML, even if it isn't well-formed, and never loads or expands anything. */
export function parseXml(text: string): Tag {
  if (text.length > MAX_LENGTH) throw new Error('The document is too large')
  const root: Tag = { name: '', attributes: {}, children: [] }
  const open = [root]
  const parser = new Parser(
    {
      onopentag(name, given) {
        if (open.length > MAX_DEPTH) throw new Error('Tags are nested too deeply')
        const attributes: Tag['attributes'] = Object.create(null)
        for (const [key, value] of Object.entries(given)) attributes[withoutPrefix(key)] ??= value.trim()
        const tag = { name: withoutPrefix(name), attributes, children: [] }
        open.at(-1)!.children.push(tag)
        open.push(tag)
      },
      ontext: (data) => void open.at(-1)!.children.push(data),
      onclosetag: () => void open.pop(),
    },
    { xmlMode: true },
  )
  parser.end(withCharacters(text))
  return root
}

/** Yields all descendants with one of these names, in the document's order. */
export function* all(tag: Tag, ...names: string[]): Generator<Tag> {
  // One generator for the whole tree, because one for each tag takes ten times as long
  const waiting: { children: Tag['children']; at: number }[] = [{ children: tag.children, at: 0 }]
  for (let level = waiting.at(-1); level; level = waiting.at(-1)) {
    const child = level.children[level.at++]
    if (child === undefined) waiting.pop()
    else if (typeof child !== 'string') {
      if (names.includes(child.name)) yield child
      if (child.children.length) waiting.push({ children: child.children, at: 0 })
    }
  }
}
export const first = (tag: Tag, ...names: string[]): Tag | undefined => all(tag, ...names).next().value
export const childrenOf = (tag: Tag, ...names: string[]) =>
  tag.children.filter((child): child is Tag => typeof child !== 'string' && names.includes(child.name))

const rawText = (tag: Tag): string =>
  tag.children.map((child) => (typeof child === 'string' ? child : rawText(child))).join('')
/** Also joins letters with their accents, which a Mac takes apart: else one author would be two. */
export const oneLine = (text: string) => text.normalize().replace(/\s+/g, ' ').trim()
export const textOf = (tag: Tag | undefined) => (tag ? oneLine(rawText(tag)) : '')
