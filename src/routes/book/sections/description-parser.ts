import { decodeTwiceEscaped, splitAfterTags, withoutCode } from '#app/lib/text/markup.ts'

type DescriptionElement = {
  type: 'element'
  tag: string
  attrs: Record<string, string>
  children: DescriptionNode[]
}
export type DescriptionNode = { type: 'text'; text: string } | DescriptionElement

const TAG = /<(\/?)([a-z][\w-]*)([^>]*)>/gi
const ATTRIBUTE = /(\w[\w-]*)(?:\s*=\s*(?:"([^"]*)"|'([^']*)'|(\S+)))?/g
const EMPTY_TAGS = new Set(['br', 'hr', 'img'])
/** Deeper elements are flattened, so that no description can exceed the stack when it is rendered. */
const MAX_DEPTH = 40

const parseAttributes = (text: string): Record<string, string> =>
  Object.fromEntries(
    [...text.matchAll(ATTRIBUTE)].map(([, name, double, single, bare]) => [
      name,
      double ?? single ?? bare ?? '',
    ]),
  )

/** Parses the simple markup of a description. A closing tag closes the innermost element, whatever its name. */
export function parseDescription(description: string): DescriptionNode[] {
  const [source, rest] = splitAfterTags(withoutCode(decodeTwiceEscaped(description)))
  const root: DescriptionNode[] = []
  const open = [root]
  const innermost = () => open[Math.min(open.length - 1, MAX_DEPTH)]!
  const addText = (text: string) => text && innermost().push({ type: 'text', text })

  let end = 0
  for (const match of source.matchAll(TAG)) {
    const [whole, closing, name = '', attributes = ''] = match
    addText(source.slice(end, match.index))
    end = match.index + whole.length
    if (closing) {
      if (open.length > 1) open.pop()
      continue
    }
    const element: DescriptionElement = {
      type: 'element',
      tag: name.toLowerCase(),
      attrs: parseAttributes(attributes),
      children: [],
    }
    innermost().push(element)
    if (!EMPTY_TAGS.has(element.tag) && !whole.endsWith('/>')) open.push(element.children)
  }
  addText(source.slice(end) + rest)
  return root
}

/**
 * Returns a link's address if it is a web page or an e-mail address. Other schemes could run code or act inside the
 * app.
 */
export function safeLinkAddress(href: string | undefined): string | null {
  const address = href?.trim() ?? ''
  return /^(https?:\/\/|mailto:)/i.test(address) ? address : null
}
