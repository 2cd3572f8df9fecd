import { followLink } from '#app/lib/publication/hrefs.ts'
import { elementIn } from '#app/platform/reader/locating.ts'
import { isNoteLink } from '#app/platform/reader/notes.ts'
import { ops } from './sanitize.ts'

const hidden = 'lectern-note'
const isNote = (element: Element) =>
  /\b(foot|end|rear)note\b/.test(
    `${element.getAttributeNS(ops, 'type') ?? ''} ${element.getAttribute('role') ?? ''}`,
  )

/** Hides the notes in a chapter that its text links to. A tap on the link opens them over the page. */
export function hideNotes(doc: Document, href: string): void {
  const notes = new Set([...doc.querySelectorAll('aside')].filter(isNote))
  if (!notes.size) return
  for (const link of doc.querySelectorAll('a[href*="#"]')) {
    const target = followLink(href, link.getAttribute('href')!)
    if (target?.href !== href || !target.fragment) continue
    const note = elementIn(doc, target.fragment)?.closest('aside')
    if (note && notes.has(note) && !note.contains(link) && isNoteLink(link)) note.classList.add(hidden)
  }
}

/** Shows a hidden note when the reader goes to a place in it, such as from a search. */
export function showNoteAround(node: Node): void {
  const element = node.nodeType === Node.ELEMENT_NODE ? (node as Element) : node.parentElement
  element?.closest(`.${hidden}`)?.classList.remove(hidden)
}
