import type { EntrySource } from '#app/database/entries/entry-books.ts'
import type { BookFormat } from '#app/database/schema.ts'
import { isBookCompleted } from '#app/database/shelves/completion.ts'
import { entryFormats } from '#app/features/covers/entry-formats.ts'
import {
  isFinished,
  isStarted,
  lastReadFirst,
  placeOf,
  progressOf,
  type ProgressBook,
} from './book-progress.ts'

/* The books that can be resumed from outside of the app, by widgets and quick actions. */

type Target = { uuid: string; format: BookFormat }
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

const heldBy = (entry: ProgressBook, holder: EntrySource | null, format: BookFormat): Target => ({
  uuid: holder?.bookUuid ?? entry.uuid,
  format,
})
/** Returns the copy to listen to. */
function listenTarget(entry: ProgressBook): Target | null {
  const { hasReadaloud, hasAudio, readaloudHolder, audioHolder } = entryFormats(entry)
  if (hasReadaloud) return heldBy(entry, readaloudHolder, 'readaloud')
  return hasAudio ? heldBy(entry, audioHolder, 'audiobook') : null
}
/** Returns the copy to read. */
function readTarget(entry: ProgressBook): Target | null {
  const { hasReadaloud, hasEbook, readaloudHolder, ebookHolder } = entryFormats(entry)
  if (hasReadaloud) return heldBy(entry, readaloudHolder, 'readaloud')
  return hasEbook ? heldBy(entry, ebookHolder, 'ebook') : null
}

/** A book that was read to its end is included until it is marked as completed. */
export function buildContinueSnapshot(progressBooks: readonly ProgressBook[]): ContinueSnapshot {
  const books = lastReadFirst(progressBooks.filter((book) => isStarted(book) && !isBookCompleted(book)))
  const itemsWith = (targetOf: (book: ProgressBook) => Target | null) =>
    books
      .flatMap((book): ContinueItem[] => {
        const target = targetOf(book)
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
    .map((items) => items.map(({ uuid, progress }) => `${uuid}:${shownProgress(progress)}`).join(','))
    .join('|')

export type ContinueResumeTarget = Target & { surface: 'read' | 'listen' }
/** Returns the book that was read last. If it is finished there is nothing to resume, even if other books aren't. */
export function getContinueResumeTarget(progressBooks: readonly ProgressBook[]): ContinueResumeTarget | null {
  const [last] = lastReadFirst(progressBooks.filter(isStarted))
  if (!last || isFinished(last)) return null
  const read = readTarget(last)
  if (read) return { ...read, surface: 'read' }
  const listen = listenTarget(last)
  return listen && { ...listen, surface: 'listen' }
}
