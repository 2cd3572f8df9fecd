import type { BookFiles } from './document/book-files.ts'
import { noteOf, type Note } from './notes.ts'

/** The note for a link to a file that is no chapter: a picture is shown, and of anything else it says why not. */
export function linkedFile(files: BookFiles, href: string, title: string): Note {
  const name = href.split('/').at(-1)!
  if (files.find(href) === undefined) return noteOf([`“${name}” is missing from the book.`])
  if (!/\.(png|jpe?g|gif|webp|avif|svg)$/i.test(name)) return noteOf([`“${name}” can't be shown here.`])
  return noteOf([title.trim()], [files.address(href)])
}
