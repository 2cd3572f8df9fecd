import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { getProgressionLocator } from '#app/features/library/progression-locator.ts'
import type { Locator } from '#app/lib/publication/locator.ts'

export type AutoDeleteRules = {
  completedBooks: boolean
  delay: string
  autoDeleteListUuids: ReadonlySet<string>
}

export const computeRescue = (book: EntryBook, rules: AutoDeleteRules) => ({
  resetProgress: rules.completedBooks && book.status?.name === 'Completed',
  removeFromLists: book.lists.filter(({ uuid }) => rules.autoDeleteListUuids.has(uuid)),
})

export function bookQualifiesForAutoDelete(book: EntryBook, rules: AutoDeleteRules): boolean {
  const { resetProgress: finished, removeFromLists: lists } = computeRescue(book, rules)
  const downloaded = [book.ebook, book.audiobook, book.readaloud].some(
    (format) => format?.downloadStatus === 'DOWNLOADED',
  )
  return downloaded && (finished || lists.length > 0)
}

export function decideTriggerAction(book: EntryBook, rules: AutoDeleteRules): 'delete' | 'schedule' | 'skip' {
  if (!bookQualifiesForAutoDelete(book, rules)) return 'skip'
  return rules.delay === 'immediate' ? 'delete' : 'schedule'
}

export function buildResetLocator({ ebook, audiobook, readaloud, position }: EntryBook): Locator | null {
  const textManifest = ebook?.manifest ?? readaloud?.epubManifest
  const audioManifest = audiobook?.manifest ?? readaloud?.audioManifest
  const first = textManifest?.readingOrder?.[0] ?? audioManifest?.readingOrder?.[0]
  if (first)
    return getProgressionLocator(0, {
      fallbackHref: first.href,
      fallbackType: first.type ?? 'application/xhtml+xml',
      textManifest,
      audioManifest,
    })
  if (!position) return null
  const { locator } = position
  return { ...locator, locations: { ...locator.locations, progression: 0, totalProgression: 0 } }
}
