import { isInLettersOf } from '#app/lib/speech/scripts.ts'

/** About two pages, so that a long quotation at the start doesn't decide. */
const CHARACTERS_READ = 4000

/** Returns whether most of the first letters are Arabic, as those of Persian and Urdu are, or Hebrew. */
function runsFromRight(text: string): boolean {
  // Without the vowel points of Hebrew, which would count as letters
  const letters = text.slice(0, CHARACTERS_READ).replace(/\P{L}+/gu, '')
  return letters !== '' && ['ar', 'he'].some((language) => isInLettersOf(language, letters))
}

/** Sets a chapter from right to left if its letters run that way and the book states no direction for it. */
export function addMissingDirection(doc: Document, text: string): void {
  const { documentElement: root, body } = doc
  if (root.dir || body.dir || !runsFromRight(text)) return
  root.dir = 'rtl'
  // The book's style sheet decides otherwise. With another direction on the root, Safari loses all pages but the first
  if (doc.defaultView!.getComputedStyle(body).direction === 'ltr') return root.removeAttribute('dir')
  // Program code runs as its own letters do
  for (const code of doc.querySelectorAll<HTMLElement>('pre, code')) code.dir ||= 'auto'
}
