import { followLink } from '#app/lib/publication/hrefs.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import type { OpenPublication } from '#host/publications/manifest.ts'
import type { BookFiles } from './document/book-files.ts'
import type { ChapterLoader } from './document/chapter-loader.ts'
import { linkOf } from './document/sanitize.ts'
import type { PageDocument } from './layout/pane.ts'
import { chapterOf, elementIn } from './locating.ts'
import { isNoteLink, type Note, noteContent, noteOf } from './notes.ts'

/** The target of a link in the book: a web page, a note that opens over the page, or a place in the book. */
export type LinkDestination = { address: string } | { note: Note } | { locator: Locator }

/** Returns a note for a link to a file that isn't a chapter: with its picture, or the reason why it can't be shown. */
function noteOnFile(files: BookFiles, href: string, title: string): Note {
  const name = href.split('/').at(-1)!
  if (files.find(href) === undefined) return noteOf([`“${name}” is missing from the book.`])
  if (!/\.(png|jpe?g|gif|webp|avif|svg)$/i.test(name)) return noteOf([`“${name}” can't be shown here.`])
  return noteOf([title.trim()], [files.address(href)])
}

/** Returns the target of a link, or null for one without a valid target. */
export async function resolveLink(
  link: Element,
  page: PageDocument,
  { book, files, loader }: { book: OpenPublication; files: BookFiles; loader: ChapterLoader },
): Promise<LinkDestination | null> {
  const address = linkOf(link)
  const target = followLink(book.manifest.readingOrder[page.chapter]!.href, address)
  if (!target) return /^(https?|mailto|tel):/i.test(address.trim()) ? { address: address.trim() } : null
  if (target.fragment && isNoteLink(link)) {
    const note = await noteContent(files, loader, target.href, target.fragment).catch(() => null)
    if (note) return { note }
  }
  const href = files.find(target.href) ?? target.href
  const fragments = target.fragment ? [target.fragment] : []
  const locator: Locator = { href, type: '', locations: { fragments, progression: 0 } }
  const chapter = chapterOf(book, locator)
  if (chapter === undefined) return { note: noteOnFile(files, href, link.textContent) }
  const element = target.fragment && chapter === page.chapter ? elementIn(page.doc, target.fragment) : null
  // An element outside the page's body can't be shown
  return element && !page.doc.body.contains(element) ? null : { locator }
}
