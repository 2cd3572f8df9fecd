import type { BookFiles } from './document/book-files.ts'

/** What a note says for a link to a file that is no chapter: it shows a picture, and of the rest that it can't be shown. */
export function linkedFile(files: BookFiles, href: string, title: string): string {
  // in such a document nothing loads
  const note = document.implementation.createHTMLDocument().createElement('p')
  const name = href.split('/').at(-1)!
  if (files.find(href) === undefined) note.textContent = `“${name}” is missing from the book.`
  else if (!/\.(png|jpe?g|gif|webp|avif|svg)$/i.test(name))
    note.textContent = `“${name}” can't be shown here.`
  else {
    const picture = note.appendChild(note.ownerDocument.createElement('img'))
    picture.src = files.address(href)
    picture.alt = title.trim()
  }
  return note.outerHTML
}
