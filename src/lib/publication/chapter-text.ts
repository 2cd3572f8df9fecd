import { Tokenizer } from 'htmlparser2'
import {
  blockElements,
  picture,
  pictureElements,
  readingElements,
  textWriter,
  unreadElements,
  withoutDeclarations,
} from './text-writer.ts'

/** A chapter as its reader sees it, with the place of every element that has an id. */
export type ChapterText = {
  text: string
  /** The same with soft hyphens in place of the pronunciations beside Asian characters. */
  textWithoutReadings: string
  /** The same without marks of notes and printed pages too, so that sentences are whole. */
  spokenText: string
  places: Map<string, number>
}

/** Reads the markup token by token, without building a tree: broken or deep nesting does no harm. */
export function readChapter(file: string): ChapterText {
  const markup = withoutDeclarations(file)
  const writer = textWriter()
  const places = new Map<string, number>()
  let tag = ''
  let attribute = ''
  let value = ''
  /** The element that is being skipped, and how many of its kind are open within each other. */
  let hidden = ''
  let depth = 0
  /** Whether the tag is the mark of a note or of a printed page. */
  let isMark = false
  /** The pronunciation or mark that is being read, and how many elements of its name are open within each other. */
  let skipped: { name: string; part: 'reading' | 'mark'; depth: number } | undefined

  const nameAt = (start: number, end: number) => {
    const name = markup.slice(start, end).toLowerCase()
    return name.slice(name.indexOf(':') + 1)
  }
  function add(text: string) {
    if (!hidden) writer.add(text, skipped?.part)
  }
  function beginTag(isEmpty: boolean) {
    if (hidden) {
      if (tag === hidden && !isEmpty) depth++
      return
    }
    const isPicture = pictureElements.has(tag)
    const part = readingElements.has(tag) ? 'reading' : isMark ? 'mark' : undefined
    if (skipped?.name === tag && !isEmpty) skipped.depth++
    else if (part && !skipped && !isEmpty && !isPicture) skipped = { name: tag, part, depth: 1 }
    if (isPicture) writer.add(picture)
    if (tag === 'hr') writer.beginLine()
    if (isEmpty || tag === 'img' || tag === 'hr' || (!isPicture && !unreadElements.has(tag))) return
    hidden = tag
    depth = 1
  }
  const tokens = new Tokenizer(
    { xmlMode: false, decodeEntities: true, recognizeSelfClosing: true },
    {
      onopentagname(start, end) {
        tag = nameAt(start, end)
        if (!hidden && blockElements.has(tag)) writer.beginLine()
        // HTML allows to omit the closing tag of a pronunciation
        if (tag === 'rb' || blockElements.has(tag)) skipped = undefined
        isMark = false
      },
      onattribname: (start, end) => {
        attribute = markup.slice(start, end)
        value = ''
      },
      onattribdata: (start, end) => {
        if (attribute === 'id' || attribute === 'role' || attribute.endsWith('type'))
          value += markup.slice(start, end)
      },
      onattribentity: (code) => void (value += String.fromCodePoint(code)),
      onattribend: () => {
        if (attribute === 'id') {
          if (value && !places.has(value)) places.set(value, writer.next())
        } else if (/\b(noteref|pagebreak)\b/.test(value)) isMark = true
      },
      onopentagend: () => beginTag(false),
      onselfclosingtag: () => beginTag(true),
      onclosetag: (start, end) => {
        const name = nameAt(start, end)
        if (!hidden && blockElements.has(name)) writer.beginLine()
        if (name === hidden && --depth === 0) hidden = ''
        if (name === 'ruby' || (name === skipped?.name && --skipped.depth === 0)) skipped = undefined
      },
      ontext: (start, end) => add(markup.slice(start, end)),
      ontextentity: (code) => add(String.fromCodePoint(code)),
      oncdata: (start, end, offset) => add(markup.slice(start, end - offset)),
      oncomment: () => {},
      ondeclaration: () => {},
      onprocessinginstruction: () => {},
      onend: () => {},
    },
  )
  tokens.write(markup)
  tokens.end()
  return {
    text: writer.text(),
    textWithoutReadings: writer.textWithoutReadings(),
    spokenText: writer.textWithoutReadings({ spoken: true }),
    places,
  }
}

/** A chapter's words alone, one line for each block. */
export const chapterWords = (markup: string): string => readChapter(markup).text.replaceAll(picture, '')
