import { readChapterText } from '#app/features/deep-view/indexing/chapter-text.ts'
import { DEEP_VIEW_CONTEXT_CHARS } from '#app/features/deep-view/indexing/index-sections.ts'
import { withoutFragment } from '#app/lib/publication/hrefs.ts'
import type { Locator } from '#app/lib/publication/locator.ts'

/** The paragraph of a mention, divided at the sentence that contains it. */
export type MentionPassage = { lead: string; sentence: string; tail: string }

const SENTENCE_END = /([.!?…]["'”’)\]]*)\s+/g
/** "Mr. Vane" doesn't end a sentence. */
const ABBREVIATED_TITLE = /\b(?:Mrs?|Ms|Dr|St|Prof|Capt)$/

let cache = { bookUuid: '', chapters: new Map<string, Promise<string>>() }

/** Reads a chapter's text, and caches it until another book is requested. A failed read is repeated. */
export function chapterText(bookUuid: string, href: string): Promise<string> {
  if (cache.bookUuid !== bookUuid) cache = { bookUuid, chapters: new Map() }
  const { chapters } = cache
  const file = withoutFragment(href)
  let reading = chapters.get(file)
  if (!reading) {
    reading = readChapterText(bookUuid, { href: file })
    chapters.set(file, reading)
    reading.catch(() => chapters.delete(file))
  }
  return reading
}

/** Returns null when the mention's stored context isn't in the text. */
export function passageFor(text: string, locator: Locator): MentionPassage | null {
  const { before = '', highlight = '', after = '' } = locator.text ?? {}
  const found = highlight ? text.indexOf(before + highlight + after) : -1
  if (found < 0) return null
  const paragraphStart = text.lastIndexOf('\n', found + before.length - 1) + 1
  const paragraphEnd = text.indexOf('\n', found + before.length + highlight.length)
  const paragraph = text.slice(paragraphStart, paragraphEnd < 0 ? undefined : paragraphEnd)
  const mentionStart = found + before.length - paragraphStart

  let [start, end] = [0, paragraph.length]
  for (const { 0: whole, 1: punctuation, index } of paragraph.matchAll(SENTENCE_END)) {
    if (punctuation === '.' && ABBREVIATED_TITLE.test(paragraph.slice(Math.max(0, index - 5), index)))
      continue
    if (index + whole.length <= mentionStart) start = index + whole.length
    else if (index >= mentionStart + highlight.length) {
      end = index + punctuation!.length
      break
    }
  }
  return {
    lead: paragraph.slice(0, start),
    sentence: paragraph.slice(start, end),
    tail: paragraph.slice(end),
  }
}

/** Returns the stored context without words that were cut at its ends. */
export function trimmedContext({ text }: Locator): { before: string; after: string } {
  let { before = '', after = '' } = text ?? {}
  if (before.length >= DEEP_VIEW_CONTEXT_CHARS) before = before.replace(/^\S*\s+/, '… ')
  if (after.length >= DEEP_VIEW_CONTEXT_CHARS && /\s/.test(after)) {
    after = after.replace(/(?<!\s)\s+\S*$/, '')
    if (!/(?:…|\.{3})$/.test(after)) after += '…'
  }
  return { before, after }
}

/** Cuts the beginning of a long lead, so that the sentence after it fits into the lines of a row. */
export const shortenLead = (lead: string): string =>
  lead.length > DEEP_VIEW_CONTEXT_CHARS
    ? lead.slice(-DEEP_VIEW_CONTEXT_CHARS).replace(/^(\S*\s+)?/, '… ')
    : lead
