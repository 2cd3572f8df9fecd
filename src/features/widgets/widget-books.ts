import { entryFormats } from '#app/features/covers/entry-formats.ts'
import { entryHoldsCopy } from '#app/features/library/downloaded-formats.ts'
import {
  isFinished,
  isStarted,
  lastReadFirst,
  placeOf,
  progressOf,
  type ProgressBook,
} from './widget-progress.ts'

/** The seconds of audio, by book uuid. */
export type Durations = Readonly<Record<string, number>>

export type WidgetListBook = {
  uuid: string
  title: string
  author: string | null
  /** Which covers to show: both, or that of the ebook or the audio. */
  art: 'pair' | 'ebook' | 'audio'
  /** 0 to 1. */
  progress: number | null
  /** The remaining listening time. */
  remainingSeconds: number | null
}
export type WidgetContinueItem = WidgetListBook & {
  formats: { canRead: boolean; canListen: boolean; isReadaloud: boolean }
  lastMode: 'listen' | 'read'
  /** Milliseconds. */
  timestamp: number | null
  chapterTitle: string | null
  isCurrentSession: boolean
}

/** Returns the books in progress, the last read first. */
export const booksInProgress = (books: readonly ProgressBook[]): ProgressBook[] =>
  lastReadFirst(books.filter((book) => isStarted(book) && !isFinished(book)))

function remainingSecondsOf(book: ProgressBook, durations: Durations): number | null {
  if (book.podcast) return null
  const length = durations[book.uuid] ?? book.audiobook?.durationSeconds ?? 0
  return length > 0 ? Math.max(0, Math.round((1 - (progressOf(book) ?? 0)) * length)) : null
}

export function toListBook(book: ProgressBook, durations: Durations): WidgetListBook {
  const { hasBothCovers, hasEbook } = entryFormats(book)
  return {
    uuid: book.uuid,
    title: book.title,
    author: book.authors[0]?.name ?? null,
    art: hasBothCovers ? 'pair' : hasEbook ? 'ebook' : 'audio',
    progress: progressOf(book),
    remainingSeconds: remainingSecondsOf(book, durations),
  }
}

export function toContinueItem(
  book: ProgressBook,
  durations: Durations,
  currentSessionUuid: string | null,
): WidgetContinueItem {
  const { hasEbook, hasAudio, hasReadaloud } = entryFormats(book)
  const canListen = hasReadaloud || hasAudio
  const listed = toListBook(book, durations)
  return {
    ...listed,
    formats: { canRead: hasReadaloud || hasEbook, canListen, isReadaloud: hasReadaloud },
    lastMode: canListen ? 'listen' : 'read',
    timestamp: placeOf(book)?.timestamp ?? null,
    chapterTitle: placeOf(book)?.locator.title?.trim() || null,
    remainingSeconds: canListen ? listed.remainingSeconds : null,
    isCurrentSession: currentSessionUuid !== null && entryHoldsCopy(book, currentSessionUuid),
  }
}
