import type { EntryBook } from '#app/database/entries/entry-books.ts'

export type AutoDeleteRules = {
  completedBooks: boolean
  delay: string
  autoDeleteListUuids: ReadonlySet<string>
}

export const computeRescue = (book: EntryBook, rules: AutoDeleteRules) => ({
  // A finished show stays, and its new episodes don't begin it again
  resetProgress: rules.completedBooks && book.status?.name === 'Completed' && !book.podcast,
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
