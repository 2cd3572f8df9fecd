import { xhtml } from './sanitize.ts'

/** The length of a part in characters, a few pages. It is cut at the next line break. */
const WANTED_LENGTH = 5000
/**
 * If there is no line break for this many characters, the text is cut after a sentence, even though that is visible.
 */
const LONGEST_WITHOUT_BREAK = 50_000
const sentenceEnd = /[.!?…]["'”’»)\]]*\s+(?=\S)|[。！？](?=\S)/
const atEnd = /([.!?…]["'”’»)\]]*\s*|[。！？\n])$/

const set = (names: string) => new Set(names.split(' '))
const blocks = set(
  'address article aside blockquote body caption center dd details div dl dt fieldset figcaption figure footer h1 h2 h3 h4 h5 h6 header hr li main nav ol p pre section summary table tbody td tfoot th thead tr ul',
)
/** Inline elements into which some old books put whole chapters. */
const wrappers = set('a b em font i small span strong')
const nameOf = (node: Node) => (node as Element).localName

/** Splits a text that is too long. */
function* pieces(node: Node, end: RegExp): Generator<Node> {
  let rest = node
  while (rest instanceof Text && rest.length > LONGEST_WITHOUT_BREAK) {
    const found = end.exec(rest.data.slice(LONGEST_WITHOUT_BREAK))
    if (!found) break
    const next: Text = rest.splitText(LONGEST_WITHOUT_BREAK + found.index + found[0].length)
    yield rest
    rest = next
  }
  yield rest
}

function cut(block: Element): void {
  const end = block.closest('pre') ? /\n/ : sentenceEnd
  let part: Element | undefined
  let length = 0
  for (const child of Array.from(block.childNodes)) {
    const isWrapper = wrappers.has(nameOf(child)) && child.textContent!.length > 2 * WANTED_LENGTH
    if (isWrapper) cut(child as Element)
    if (isWrapper || blocks.has(nameOf(child))) {
      part = undefined
      continue
    }
    for (const piece of pieces(child, end)) {
      const text = piece.textContent!
      if (!part) {
        if (piece instanceof Text && !text.trim()) continue
        part = block.ownerDocument.createElementNS(xhtml, 'lectern-part')
        ;(piece as ChildNode).before(part)
        length = 0
      }
      part.append(piece)
      length += text.length
      if (
        nameOf(piece) === 'br'
          ? length > WANTED_LENGTH
          : length > LONGEST_WITHOUT_BREAK && atEnd.test(text.slice(-9))
      )
        part = undefined
    }
  }
}

/**
 * Books made from plain text have paragraphs of hundreds of pages, which take a browser minutes to lay out. This cuts them
 * into parts at line breaks, so that they look the same.
 */
export function splitLongParagraphs(chapter: Document): void {
  const lengths = new Map<Element, number>()
  const texts = chapter.createTreeWalker(chapter.body, NodeFilter.SHOW_TEXT)
  while (texts.nextNode()) {
    const text = texts.currentNode as Text
    let block = text.parentElement!
    if (block.localName === 'style') continue
    while (!blocks.has(block.localName)) block = block.parentElement!
    lengths.set(block, (lengths.get(block) ?? 0) + text.length)
  }
  for (const [block, length] of lengths) if (length > 2 * WANTED_LENGTH) cut(block)
}
