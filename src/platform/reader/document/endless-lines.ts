import { xhtml } from './sanitize.ts'

/** Characters of a few pages. */
const some = 5000
/** Where no line ends for so long, the text is cut behind a sentence, though it shows. */
const most = 50_000
const sentenceEnd = /[.!?…]["'”’»)\]]*\s+(?=\S)|[。！？](?=\S)/
const atEnd = /([.!?…]["'”’»)\]]*\s*|[。！？\n])$/

const set = (names: string) => new Set(names.split(' '))
const blocks = set(
  'address article aside blockquote body caption center dd details div dl dt fieldset figcaption figure footer h1 h2 h3 h4 h5 h6 header hr li main nav ol p pre section summary table tbody td tfoot th thead tr ul',
)
/** Old books put whole chapters into one of these. */
const wrappers = set('a b em font i small span strong')
const nameOf = (node: Node) => (node as Element).localName

/** A text that goes on for too long, in several. */
function* pieces(node: Node, end: RegExp): Generator<Node> {
  let rest = node
  while (rest instanceof Text && rest.length > most) {
    const found = end.exec(rest.data.slice(most))
    if (!found) break
    const next: Text = rest.splitText(most + found.index + found[0].length)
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
    const isWrapper = wrappers.has(nameOf(child)) && child.textContent!.length > 2 * some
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
      if (nameOf(piece) === 'br' ? length > some : length > most && atEnd.test(text.slice(-9)))
        part = undefined
    }
  }
}

/**
 * Books made from plain text hold paragraphs of hundreds of pages, and browsers look for each of their lines on every one
 * of these. In parts that end where lines end, they look the same.
 */
export function cutEndlessLines(chapter: Document): void {
  const lengths = new Map<Element, number>()
  const texts = chapter.createTreeWalker(chapter.body, NodeFilter.SHOW_TEXT)
  while (texts.nextNode()) {
    const text = texts.currentNode as Text
    let block = text.parentElement!
    if (block.localName === 'style') continue
    while (!blocks.has(block.localName)) block = block.parentElement!
    lengths.set(block, (lengths.get(block) ?? 0) + text.length)
  }
  for (const [block, length] of lengths) if (length > 2 * some) cut(block)
}
