import type { TokenKind } from '#app/lib/token-header.ts'

/** One audio file of the book that the player has loaded. */
export type PlayerTrack = {
  bookUuid: string
  format: 'audiobook' | 'readaloud'
  title: string
  bookTitle: string
  /** A local file, or an address on a server. */
  uri: string
  /** Seconds; 0 when nobody knows. */
  duration: number
  author: string | null
  narrator: string | null
  coverUri: string | null
  /** What the book itself calls the file: positions and clips name it so. */
  relativeUri: string
  mimeType: string
  chapters?: TrackChapter[]
  /** For servers that want to know who asks. */
  streamAuth?: { kind: TokenKind; serverUuid: string }
}
/** Seconds within the track. */
export type TrackChapter = { title: string; startTime: number; endTime: number }

/** A track can hold many chapters: the title of the one that is heard then, else of the track. */
export const chapterTitleAt = (
  { chapters, title }: Partial<Pick<PlayerTrack, 'chapters' | 'title'>>,
  seconds: number,
): string => chapters?.findLast(({ startTime }) => startTime <= seconds)?.title || title || ''
