import { Tokenizer } from 'htmlparser2'
import {
  blockElements,
  picture,
  pictureElements,
  readingElements,
  textWriter,
  unreadElements,
} from './text-writer.ts'

/**
 * A chapter as its reader sees it, with the place of every element that has an id. `textWithoutReadings` has soft hyphens
 * in place of the pronunciations beside Asian characters.
 */
export type ChapterText = { text: string; textWithoutReadings: string; places: Map<string, number> }

/** Reads the markup token by token, without building a tree: broken or deep nesting does no harm. */
export function readChapter(markup: string): ChapterText {
  const writer = textWriter()
  const places = new Map<string, number>()
  let tag = ''
  let attribute = ''
  let value = ''
  /** The element that is being skipped, and how many of its kind are open within each other. */
  let hidden = ''
  let depth = 0
  let isReading = false

  const nameAt = (start: number, end: number) => {
    const name = markup.slice(start, end).toLowerCase()
    return name.slice(name.indexOf(':') + 1)
  }
  function add(text: string) {
    if (!hidden) writer.add(text, isReading)
  }
  function beginTag(isEmpty: boolean) {
    if (hidden) {
      if (tag === hidden && !isEmpty) depth++
      return
    }
    const isPicture = pictureElements.has(tag)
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
        // HTML allows to omit the closing tags
        if (tag === 'rb' || blockElements.has(tag)) isReading = false
        if (readingElements.has(tag)) isReading = true
      },
      onattribname: (start, end) => {
        attribute = markup.slice(start, end)
        value = ''
      },
      onattribdata: (start, end) => {
        if (attribute === 'id') value += markup.slice(start, end)
      },
      onattribentity: (code) => void (value += String.fromCodePoint(code)),
      onattribend: () => {
        if (attribute === 'id' && value && !places.has(value)) places.set(value, writer.next())
      },
      onopentagend: () => beginTag(false),
      onselfclosingtag: () => beginTag(true),
      onclosetag: (start, end) => {
        const name = nameAt(start, end)
        if (!hidden && blockElements.has(name)) writer.beginLine()
        if (name === hidden && --depth === 0) hidden = ''
        if (name === 'ruby' || readingElements.has(name)) isReading = false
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
  return { text: writer.text(), textWithoutReadings: writer.textWithoutReadings(), places }
}

/** A chapter's words alone, one line for each block. */
export const chapterWords = (markup: string): string => readChapter(markup).text.replaceAll(picture, '')
