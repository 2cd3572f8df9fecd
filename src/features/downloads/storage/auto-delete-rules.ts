import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { isDeviceOnlyBook } from '#app/features/library/downloaded-formats.ts'
import { getProgressionLocator } from '#app/features/library/progression-locator.ts'
import { isSerial } from '#app/features/serials/serial-kinds.ts'
import type { Locator } from '#app/lib/publication/locator.ts'

export type AutoDeleteRules = {
  completedBooks: boolean
  delay: string
  autoDeleteListUuids: ReadonlySet<string>
}

export const computeRescue = (book: EntryBook, rules: AutoDeleteRules) => ({
  // Finished shows and serials stay: they go on, and a download doesn't begin them again
  resetProgress:
    rules.completedBooks && book.status?.name === 'Completed' && !book.podcast && !isSerial(book),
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

/** Without its files, nothing would be left of a book that has no server. */
export const shouldDeleteRecord = (book: EntryBook): boolean => isDeviceOnlyBook(book)

/** Also for a book without a place here: otherwise its server's would finish it again when it is opened. */
export const buildResetLocator = ({ ebook, audiobook, readaloud }: EntryBook): Locator =>
  getProgressionLocator(0, {
    fallbackHref: '',
    fallbackType: '',
    textManifest: ebook?.manifest ?? readaloud?.epubManifest,
    audioManifest: audiobook?.manifest ?? readaloud?.audioManifest,
  })
