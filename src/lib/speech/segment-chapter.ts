import { Tokenizer } from 'htmlparser2'
import { collapseSpaces, splitSentences } from './sentences.ts'

/** A part of the markup. A `break` is a tag that no sentence may span. */
type Token = {
  kind: 'text' | 'open' | 'close' | 'break'
  start: number
  end: number
  name: string
  text: string
}
type Paragraph = { tokens: Token[]; text: string }
export type SegmentedSentence = { id: string; text: string; block: number }

const words = (list: string) => new Set(list.split(' '))
const INLINE = words(
  'a abbr b bdi bdo big cite code del dfn em font i ins kbd mark q rb ruby s samp small span strike strong sub sup time tt u var',
)
const VOID_INLINE = words('br img wbr')
const UNSPOKEN = words('head script style template svg math rt rp audio video')
/** Note marks and printed page numbers would be read in the middle of a sentence. */
const UNSPOKEN_ROLE = /\s(?:epub:type|role)\s*=\s*["'][^"']*(?:noteref|pagebreak)/

function tokenize(markup: string): Token[] {
  const tokens: Token[] = []
  let openInline: Token[] = []
  let skipped: { name: string; depth: number } | undefined
  let tag = { name: '', start: 0 }
  let position = 0

  function add(kind: Token['kind'], start: number, end: number, name = '', text = ''): Token {
    const token = { kind, start, end, name, text }
    if (!skipped) tokens.push(token)
    position = end
    return token
  }
  function addBreak(start: number, end: number) {
    // An inline element around a block is a block itself
    for (const token of openInline) token.kind = 'break'
    openInline = []
    add('break', start, end)
  }
  function endOpenTag(last: number, selfClosing: boolean) {
    const { name, start } = tag
    const end = (position = last + 1)
    const lower = name.toLowerCase()
    const local = lower.slice(lower.indexOf(':') + 1)
    if (skipped) {
      if (skipped.name === lower && !selfClosing) skipped.depth++
    } else if (lower === 'br') add('text', start, end, name, ' ')
    else if (VOID_INLINE.has(lower) || (selfClosing && (INLINE.has(lower) || UNSPOKEN.has(local)))) return
    else if (UNSPOKEN.has(local) || (INLINE.has(lower) && UNSPOKEN_ROLE.test(markup.slice(start, end))))
      skipped = { name: lower, depth: 1 }
    else if (INLINE.has(lower)) openInline.push(add('open', start, end, name))
    else addBreak(start, end)
  }
  function closeTag(nameStart: number, nameEnd: number) {
    const name = markup.slice(nameStart, nameEnd).toLowerCase()
    const end = (position = markup.indexOf('>', nameEnd) + 1 || markup.length)
    if (skipped) {
      if (skipped.name === name && --skipped.depth === 0) skipped = undefined
    } else if (openInline.at(-1)?.name.toLowerCase() === name) {
      openInline.pop()
      add('close', nameStart - 2, end, name)
    } else addBreak(nameStart - 2, end)
  }
  const ignore = () => {}
  const passOver = (_start: number, last: number) => void (position = last + 1)
  const tokenizer = new Tokenizer(
    { xmlMode: false, decodeEntities: true, recognizeSelfClosing: true },
    {
      onopentagname(start, end) {
        tag = { name: markup.slice(start, end), start: start - 1 }
      },
      onopentagend: (last) => endOpenTag(last, false),
      onselfclosingtag: (last) => endOpenTag(last, true),
      onclosetag: closeTag,
      ontext: (start, end) => add('text', start, end, '', markup.slice(start, end).replace(/\s/g, ' ')),
      ontextentity: (code, end) => add('text', position, end, '', String.fromCodePoint(code)),
      onattribname: ignore,
      onattribdata: ignore,
      onattribentity: ignore,
      onattribend: ignore,
      oncdata: passOver,
      oncomment: passOver,
      ondeclaration: passOver,
      onprocessinginstruction: passOver,
      onend: () => addBreak(markup.length, markup.length),
    },
  )
  tokenizer.write(markup)
  tokenizer.end()
  return tokens
}

function readParagraphs(markup: string): Paragraph[] {
  const groups: Token[][] = [[]]
  for (const token of tokenize(markup))
    if (token.kind === 'break') groups.push([])
    else groups.at(-1)!.push(token)
  return groups
    .map((tokens) => ({ tokens, text: tokens.map(({ text }) => text).join('') }))
    .filter(({ text }) => text.trim())
}

/** The plain text of each paragraph, heading or cell that has some. */
export const chapterParagraphTexts = (markup: string): string[] =>
  readParagraphs(markup).map(({ text }) => collapseSpaces(text))

/**
 * For ascending offsets in the paragraph's text: the place in the markup, and the inline elements that are open there.
 */
function cutPoints({ tokens }: Paragraph, offsets: number[]): { at: number; open: Token[] }[] {
  const cuts: { at: number; open: Token[] }[] = []
  const open: Token[] = []
  let length = 0
  for (const [index, token] of tokens.entries()) {
    if (token.kind === 'open') open.push(token)
    if (token.kind === 'close') open.pop()
    while ((offsets[cuts.length] ?? Infinity) < length + token.text.length) {
      const inside = offsets[cuts.length]! - length
      // Elements that begin with the sentence go inside it
      let first = index
      if (inside === 0) while (tokens[first - 1]?.kind === 'open') first--
      cuts.push({ at: tokens[first]!.start + inside, open: open.slice(0, open.length - (index - first)) })
    }
    length += token.text.length
  }
  return cuts
}

/**
 * Wraps each sentence in a span with its id and leaves the rest of the markup as it is. An inline element that runs
 * over a sentence's end is closed there and opened again, so well-formed XHTML stays well-formed.
 */
export function segmentChapter(
  markup: string,
  { startIndex = 0, lang }: { startIndex?: number; lang?: string } = {},
): { html: string; sentences: SegmentedSentence[] } {
  const sentences: SegmentedSentence[] = []
  const html: string[] = []
  let copied = 0
  function insert(at: number, text: string) {
    html.push(markup.slice(copied, at), text)
    copied = at
  }
  const reopen = ({ start, end }: Token) =>
    markup.slice(start, end).replace(/\sid\s*=\s*("[^"]*"|'[^']*')/, '')

  for (const [block, paragraph] of readParagraphs(markup).entries()) {
    const ranges = splitSentences(paragraph.text, lang)
    const cuts = cutPoints(
      paragraph,
      ranges.slice(1).map(({ start }) => start),
    )
    for (const [index, { start, end }] of ranges.entries()) {
      const id = `lectern-s${startIndex + sentences.length}`
      sentences.push({ id, text: collapseSpaces(paragraph.text.slice(start, end)), block })
      const cut = cuts[index - 1]
      if (!cut) insert(paragraph.tokens[0]!.start, `<span id="${id}">`)
      else {
        const closers = cut.open.toReversed().map(({ name }) => `</${name}>`)
        insert(cut.at, `${closers.join('')}</span><span id="${id}">${cut.open.map(reopen).join('')}`)
      }
    }
    insert(paragraph.tokens.at(-1)!.end, '</span>')
  }
  insert(markup.length, '')
  return { html: html.join(''), sentences }
}
