import type { TokenKind } from '#app/lib/addresses/token-header.ts'

/** One audio file of the book that the player has loaded. */
export type PlayerTrack = {
  bookUuid: string
  format: 'audiobook' | 'readaloud'
  title: string
  bookTitle: string
  /** A local file, or an address on a server. */
  uri: string
  /** Seconds; 0 while unknown. */
  duration: number
  author: string | null
  narrator: string | null
  coverUri: string | null
  /** The file's name in the book, which positions and clips use. */
  relativeUri: string
  mimeType: string
  chapters?: TrackChapter[]
  /** The track is an episode of a podcast, and the one before it has nothing to do with it. */
  isEpisode?: boolean
  /** The token to send to the server. */
  streamAuth?: { kind: TokenKind; serverUuid: string }
}
/** Seconds within the track. */
export type TrackChapter = { title: string; startTime: number; endTime: number }

type Titled = Partial<Pick<PlayerTrack, 'chapters' | 'title' | 'bookTitle' | 'isEpisode'>>
/**
 * The title of the chapter at a second of a track, which can have begun in an earlier one; without chapters, the track's own
 * title. Empty if it only repeats the book's.
 */
export function chapterTitleAt(tracks: readonly Titled[], index: number, seconds: number): string {
  const { chapters, title = '', bookTitle, isEpisode } = tracks[index]!
  const begun = chapters?.findLast(({ startTime }) => startTime <= seconds)
  const before =
    begun || isEpisode ? undefined : tracks.slice(0, index).findLast((track) => track.chapters?.length)
  const found = (begun ?? before?.chapters?.at(-1))?.title || title
  return found === bookTitle ? '' : found
}
