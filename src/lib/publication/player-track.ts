import type { TokenKind } from '#app/lib/token-header.ts'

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

/** The title of the chapter at a second of the track, or the track's own title. Empty if it only repeats the book's. */
export function chapterTitleAt(
  { chapters, title, bookTitle }: Partial<Pick<PlayerTrack, 'chapters' | 'title' | 'bookTitle'>>,
  seconds: number,
): string {
  const found = chapters?.findLast(({ startTime }) => startTime <= seconds)?.title || title
  return found === bookTitle ? '' : (found ?? '')
}
