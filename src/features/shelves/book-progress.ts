import { clamp } from 'es-toolkit/math'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { entryFormats } from '#app/features/covers/entry-formats.ts'
import { hasDownloadStatus } from '#app/features/library/downloaded-formats.ts'
import { hasLocatorProgress } from '#app/lib/publication/locator-fractions.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import { homeBookAccessibilityLabel, type HomeDownloadState } from './book-text.ts'

type Placed = Pick<EntryBook, 'entryPosition' | 'position'>
type WithProgress = Placed & Pick<EntryBook, 'status' | 'podcast'>

/** Returns the newest position among the entry's copies, or the book's own. */
export const progressPosition = (book: Placed) => book.entryPosition ?? book.position ?? null

/**
 * Returns the place in this copy. A copy that was never opened is at its start, but will open where a linked one was left:
 * then its place isn't known yet.
 */
export function placeInCopy({ uuid, entryPosition, position }: Placed & { uuid: string }): Locator | null {
  const place = position?.locator ?? null
  const isReadElsewhere = entryPosition?.bookUuid !== uuid && hasLocatorProgress(entryPosition?.locator)
  return isReadElsewhere && !hasLocatorProgress(place) ? null : place
}

/** Returns 0 to 1. */
export const progressFraction = (book: Placed): number =>
  clamp(progressPosition(book)?.locator?.locations?.totalProgression || 0, 0, 1)

/** Returns whether the book is marked as completed or read to its end. A podcast show is never finished. */
export const isBookFinished = (book: WithProgress): boolean =>
  !book.podcast && (book.status?.name === 'Completed' || progressFraction(book) >= 1)

export function getCoverProgress(book: WithProgress) {
  const progressPercentage = book.podcast ? 0 : Math.round(progressFraction(book) * 100)
  const isCompleted = isBookFinished(book)
  return {
    progressPercentage,
    isCompleted,
    showProgressBadge: !isCompleted && progressPercentage > 0 && progressPercentage < 100,
  }
}

export function homeDownloadState(book: EntryBook): HomeDownloadState {
  if (hasDownloadStatus(book, 'DOWNLOADED')) return 'downloaded'
  return hasDownloadStatus(book, 'DOWNLOADING') ? 'downloading' : 'none'
}

export function homeBookLabel(book: EntryBook): string {
  const { progressPercentage, isCompleted, showProgressBadge } = getCoverProgress(book)
  return homeBookAccessibilityLabel({
    title: book.title,
    authors: book.authors.map(({ name }) => name),
    formats: entryFormats(book),
    completed: isCompleted,
    percent: showProgressBadge ? progressPercentage : null,
    download: homeDownloadState(book),
  })
}
