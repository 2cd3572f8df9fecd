import { clamp, sumBy } from 'es-toolkit/math'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { pickHolder } from '#app/features/library/format-rows.ts'
import { pickAudiobookForText } from '#app/features/library/open-targets.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import type { PlayerTrack } from '#app/lib/publication/player-track.ts'
import type { LinkedReadalongState } from './slice.ts'

/* Rules for how the audio of one copy follows the text of another. */

/** In seconds. Seeks into the sentence, not to the end of the one before. */
export const SENTENCE_SEEK_NUDGE = 0.01

export type ReaderMoveKind = 'doubleTap' | 'pageTurn' | 'jump'
export function linkedVoduroMove(facts: {
  kind: ReaderMoveKind
  bookUuid: string
  initial: boolean
  isPlaying: boolean
  sync: Pick<LinkedReadalongState, 'status' | 'audioBookUuid' | 'ebookBookUuid'>
  currentTrackBookUuid: string | null | undefined
}): { audioBookUuid: string; play: boolean } | null {
  const {
    kind,
    sync: { status, audioBookUuid, ebookBookUuid },
  } = facts
  if (
    status === 'idle' ||
    !audioBookUuid ||
    ebookBookUuid !== facts.bookUuid ||
    facts.currentTrackBookUuid !== audioBookUuid
  )
    return null
  return kind === 'pageTurn' && (facts.initial || facts.isPlaying)
    ? null
    : { audioBookUuid, play: kind === 'doubleTap' }
}

export const tracksOf = (tracks: readonly PlayerTrack[], bookUuid: string): PlayerTrack[] =>
  tracks.filter((track) => track.bookUuid === bookUuid)

export function bookSecondsAt(
  tracks: readonly PlayerTrack[],
  bookUuid: string,
  relativeUri: string,
  seconds: number,
): number | null {
  const own = tracksOf(tracks, bookUuid)
  const index = own.findIndex((track) => track.relativeUri === relativeUri)
  return index < 0 ? null : sumBy(own.slice(0, index), ({ duration }) => duration || 0) + seconds
}

export function locateQueryFor({ href, text, locations }: Locator) {
  if (!href) return null
  const progression = locations?.progression
  return {
    href,
    ...(text?.highlight?.trim() && {
      highlight: text.highlight,
      ...(text.before && { before: text.before.slice(-64) }),
    }),
    ...(Number.isFinite(progression) && { progression }),
  }
}

/**
 * Returns the second at a fraction of the book, but at most one second before its end, so that playing doesn't finish
 * the book at once.
 */
export function audiobookSecondsAt(fraction: number | null | undefined, duration: number): number | null {
  if (
    typeof fraction !== 'number' ||
    !Number.isFinite(fraction) ||
    !Number.isFinite(duration) ||
    duration <= 0
  )
    return null
  return Math.max(0, Math.min(clamp(fraction, 0, 1) * duration, duration - 1))
}

export type PlayTargets = { readaloudUuid: string | null; audiobookUuid: string | null }
/** Returns what plays from a sentence of a book's text. A readaloud that is streamed isn't downloaded. */
export function playTargetsFor(
  book: EntryBook,
  ownReadaloudPlays = book.readaloud?.downloadStatus === 'DOWNLOADED',
): PlayTargets {
  const linked = pickHolder(book.sources, 'readaloud', book.uuid)
  const linkedReadaloud = linked?.readaloudDownloadStatus === 'DOWNLOADED' ? linked.bookUuid : null
  return {
    readaloudUuid: ownReadaloudPlays ? book.uuid : linkedReadaloud,
    audiobookUuid: pickAudiobookForText(book)?.bookUuid ?? null,
  }
}

type PlayChoice =
  | { kind: 'readaloudLoaded' | 'readaloudOpen'; bookUuid: string }
  | { kind: 'audiobook'; bookUuid: string; loaded: boolean }
  | { kind: 'speak' }
export function choosePlayFromHere(
  { readaloudUuid, audiobookUuid }: PlayTargets,
  loaded: Pick<PlayerTrack, 'bookUuid' | 'format'> | null,
): PlayChoice {
  const isLoaded = (bookUuid: string, format: PlayerTrack['format']) =>
    loaded?.bookUuid === bookUuid && loaded.format === format
  if (readaloudUuid)
    return {
      kind: isLoaded(readaloudUuid, 'readaloud') ? 'readaloudLoaded' : 'readaloudOpen',
      bookUuid: readaloudUuid,
    }
  if (audiobookUuid)
    return { kind: 'audiobook', bookUuid: audiobookUuid, loaded: isLoaded(audiobookUuid, 'audiobook') }
  return { kind: 'speak' }
}
