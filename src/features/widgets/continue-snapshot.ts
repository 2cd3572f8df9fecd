import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { isBookCompleted } from '#app/database/shelves/completion.ts'
import { entryFormats } from '#app/features/covers/entry-formats.ts'
import type { OpenMode } from '#app/features/library/action-model.ts'
import { homeOpenTargets, type OpenTarget } from '#app/features/library/open-targets.ts'
import { isStarted, lastReadFirst, placeOf, progressOf } from './widget-progress.ts'

/* The books that can be resumed from outside of the app, by widgets and quick actions. */

type Target = { uuid: string; format: OpenTarget['format'] }
type ContinueItem = Target & {
  title: string
  author: string | null
  /** 0 to 1. */
  progress: number | null
  /** Milliseconds. */
  timestamp: number | null
}
/** The lists start with the book that was read last. */
export type ContinueSnapshot = { updatedAt: number; listen: ContinueItem[]; read: ContinueItem[] }

const itemLimit = 10

function targetOf(book: EntryBook, mode: OpenMode): Target | null {
  const opens = homeOpenTargets(book)[mode]
  if (opens) return { uuid: opens.bookUuid, format: opens.format }
  // It must be downloaded first
  const { readaloudHolder, ebookHolder, audioHolder } = entryFormats(book)
  if (readaloudHolder) return { uuid: readaloudHolder.bookUuid, format: 'readaloud' }
  const [holder, format] =
    mode === 'read' ? [ebookHolder, 'ebook' as const] : [audioHolder, 'audiobook' as const]
  return holder && { uuid: holder.bookUuid, format }
}
const listenTarget = (entry: EntryBook): Target | null => targetOf(entry, 'listen')
const readTarget = (entry: EntryBook): Target | null => targetOf(entry, 'read')

/** A book that was read to its end is included until it is marked as completed. */
export function buildContinueSnapshot(progressBooks: readonly EntryBook[]): ContinueSnapshot {
  const books = lastReadFirst(progressBooks.filter((book) => isStarted(book) && !isBookCompleted(book)))
  const itemsWith = (find: (entry: EntryBook) => Target | null) =>
    books
      .flatMap((book): ContinueItem[] => {
        const target = find(book)
        if (!target) return []
        return [
          {
            ...target,
            title: book.title,
            author: book.authors[0]?.name ?? null,
            progress: progressOf(book),
            timestamp: placeOf(book)?.timestamp ?? null,
          },
        ]
      })
      .slice(0, itemLimit)
  return { updatedAt: Date.now(), listen: itemsWith(listenTarget), read: itemsWith(readTarget) }
}

/** Rounds progress for comparisons, because one more page makes no visible difference. */
export const shownProgress = (progress: number | null | undefined): string => (progress ?? 0).toFixed(3)

export const continueSnapshotSignature = ({ listen, read }: ContinueSnapshot): string =>
  [listen, read]
    .map((items) =>
      items.map(({ uuid, format, progress }) => `${uuid}:${format}:${shownProgress(progress)}`).join(','),
    )
    .join('|')
