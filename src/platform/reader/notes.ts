import { escape } from 'es-toolkit/string'
import { followLink } from '#app/lib/publication/hrefs.ts'
import type { BookFiles } from './document/book-files.ts'
import type { ChapterLoader } from './document/chapter-loader.ts'
import { ops } from './document/sanitize.ts'
import { elementIn } from './locating.ts'

const kindsOf = (element: Element) =>
  new Set(
    `${element.getAttributeNS(ops, 'type') ?? element.getAttribute('epub:type') ?? ''} ${
      element.getAttribute('role') ?? ''
    }`.split(/\s+/),
  )
const isRaised = (element: Element | null) => {
  if (!element) return false
  if (element.localName === 'sup') return true
  return /^(super|top|text-top|\d)/.test(
    element.ownerDocument.defaultView!.getComputedStyle(element).verticalAlign,
  )
}
/** Returns whether a link leads to a note: the book says so, or the link is raised like a note mark. */
export function isNoteLink(link: Element): boolean {
  const kinds = kindsOf(link)
  if (
    ['noteref', 'doc-noteref', 'annoref', 'biblioref', 'doc-biblioref', 'glossref', 'doc-glossref'].some(
      (kind) => kinds.has(kind),
    )
  )
    return true
  if (kinds.has('backlink') || kinds.has('doc-backlink')) return false
  const only = link.children.length === 1 ? link.children[0]! : null
  return isRaised(link) || isRaised(only) || isRaised(link.parentElement)
}

const notes = ['footnote', 'endnote', 'rearnote', 'note', 'biblioentry'].flatMap((kind) => [
  kind,
  `doc-${kind}`,
])
const inline = 'a, abbr, b, big, cite, dfn, em, i, small, span, strong, sub, sup'
/** Returns the whole note around the target of a link, which is often only the note's number or first line. */
function noteAround(target: Element): Element {
  for (let around: Element | null = target; around; around = around.parentElement) {
    const kinds = kindsOf(around)
    if (notes.some((kind) => kinds.has(kind))) return around
  }
  let note = target
  while (note.matches(inline) && note.parentElement && note.parentElement.localName !== 'body')
    note = note.parentElement
  const whole = note.closest('li, aside, dd, dt') ?? note
  return whole.localName === 'dt' ? entryOf(whole) : whole
}
/** Returns a term of a glossary with its definition, which follows it and may belong to several terms. */
function entryOf(word: Element): Element {
  const entry = [word]
  for (let next = word.nextElementSibling; next; next = next.nextElementSibling) {
    if (next.localName === 'dt' && entry.at(-1)!.localName === 'dd') break
    entry.push(next)
  }
  const made = word.ownerDocument.createElement('div')
  made.appendChild(word.ownerDocument.createElement('dl')).append(...entry)
  return made
}

/** A note for the app to show. It contains no markup of the book. */
export type Note = {
  /** Paragraphs of escaped text, as HTML. */
  content: string
  /** Addresses of the note's pictures. */
  pictures: string[]
}

export const noteOf = (lines: string[], pictures: string[] = []): Note => ({
  content: lines.map((line) => `<p>${escape(line)}</p>`).join(''),
  pictures,
})

const unread = /^(script|style|svg|audio|video|button|select|textarea|template|annotation(-xml)?|rp)$/i
const block = /^(p|div|br|li|h[1-6]|blockquote|tr|section|aside|dt|dd|pre|figcaption)$/i
function isBackLink(element: Element): boolean {
  if (element.localName !== 'a') return false
  const kinds = kindsOf(element)
  return (
    kinds.has('backlink') ||
    kinds.has('doc-backlink') ||
    /^(\s|↩|↑|⏎|\^|←|\uFE0E)*$/u.test(element.textContent)
  )
}
/** Returns the text of a node without comments and processing instructions. */
function textOf(node: Node): string {
  if (node instanceof Text) return node.data.replace(/\s+/g, ' ')
  if (!(node instanceof Element) || unread.test(node.localName) || isBackLink(node)) return ''
  const text = Array.from(node.childNodes, textOf).join(node.localName === 'tr' ? ' ' : '')
  return block.test(node.localName) ? `\n${text}\n` : text
}

/** Returns the note that a link names, without its link back to the text. Null when there is nothing to show. */
export async function noteContent(
  files: BookFiles,
  loader: ChapterLoader,
  href: string,
  fragment: string,
): Promise<Note | null> {
  const chapter = await loader.text(href)
  const target = elementIn(chapter, fragment)
  if (!target || !chapter.body?.contains(target) || target === chapter.body) return null
  const note = noteAround(target)
  const lines = textOf(note)
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)
  const pictures = Array.from(note.querySelectorAll('img')).flatMap((picture) => {
    const file = followLink(href, picture.getAttribute('src') ?? '')?.href
    return file && !picture.closest('a') ? files.address(file) : []
  })
  return lines.length || pictures.length ? noteOf(lines, [...new Set(pictures)]) : null
}
