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
/** Whether a link leads to a note: by its own word, or because it stands above the line as such marks do. */
export function isNoteLink(link: Element): boolean {
  const kinds = kindsOf(link)
  if (
    ['noteref', 'doc-noteref', 'biblioref', 'doc-biblioref', 'glossref', 'doc-glossref'].some((kind) =>
      kinds.has(kind),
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
/** The whole note around the place that a link names, which is often only its number or its first line. */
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
/** A word of a glossary with its meaning, which stands behind it and may belong to several words. */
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

/** The note is shown by the app itself: it may bring its words and pictures there, but no look and no addresses. */
const unshown = 'style, link, meta, svg, audio, video, source, track, input, button, select, textarea'
const kept = new Set(
  'alt colspan dir display height lang mathvariant rowspan src start title type value width'.split(' '),
)
function strip(note: Element): void {
  for (const element of note.querySelectorAll(unshown)) element.remove()
  for (const element of note.querySelectorAll('*'))
    for (const { name } of Array.from(element.attributes)) if (!kept.has(name)) element.removeAttribute(name)
}

/**
 * A note's content as HTML for the app to show, without the way back to the text. Null when the link leads to nothing
 * that could be shown as a note.
 */
export async function noteContent(
  files: BookFiles,
  loader: ChapterLoader,
  href: string,
  fragment: string,
): Promise<string | null> {
  const chapter = await loader.text(href)
  const target = elementIn(chapter, fragment)
  if (!target || !chapter.body?.contains(target) || target === chapter.body) return null
  // in such a document it is written as HTML, and nothing loads
  const note = document.implementation.createHTMLDocument().importNode(noteAround(target), true)
  for (const link of note.querySelectorAll('a')) {
    const kinds = kindsOf(link)
    const isBack =
      kinds.has('backlink') ||
      kinds.has('doc-backlink') ||
      /^(\s|↩|↑|⏎|\^|←|\uFE0E)*$/u.test(link.textContent)
    if (isBack) link.remove()
    else link.replaceWith(...link.childNodes)
  }
  strip(note)
  for (const picture of note.querySelectorAll('img')) {
    const file = followLink(href, picture.getAttribute('src') ?? '')?.href
    if (file) picture.setAttribute('src', files.address(file))
    else picture.remove()
  }
  return note.textContent.trim() || note.querySelector('img') ? note.innerHTML.trim() : null
}
