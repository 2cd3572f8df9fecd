import type { BookFormat } from '#app/database/schema.ts'

export type MediaSurfaceKind = 'read' | 'listen'

export type MediaSessionOpenRequest = {
  bookUuid: string
  format: BookFormat
  /** The pane that the media screen starts in. */
  surface: MediaSurfaceKind
  autoPlay: boolean
  /** A chapter or track href, optionally with "#t=<seconds>". */
  seekToHref?: string
}

/** Whether the book is opened to be read. A readaloud that is only heard can also open without a reader. */
export const opensText = ({ format, surface }: MediaSessionOpenRequest): boolean =>
  format === 'ebook' || (format === 'readaloud' && surface === 'read')

/** Returns null while the format isn't known yet. Requests are compared as JSON, so the field order is fixed. */
export function createMediaSessionOpenRequest(input: {
  bookUuid: string
  format: BookFormat | null | undefined
  surface: MediaSurfaceKind
  autoPlay?: boolean
  seekToHref?: string
}): MediaSessionOpenRequest | null {
  const { bookUuid, format, surface, autoPlay, seekToHref } = input
  if (!format) return null
  return {
    bookUuid,
    format,
    surface,
    autoPlay: surface === 'listen' && autoPlay === true,
    ...(seekToHref && { seekToHref }),
  }
}

export type BookOpenDecision = {
  isPublicationReady: boolean
  takesOverAudio: boolean
  isSameAudioBook: boolean
  isAudioLoading: boolean
  clearAudioState: boolean
}

/** An ebook leaves the loaded audio alone; audio of another book replaces it. */
export function decideBookOpen({
  currentAudioTrackBookUuid,
  bookUuid,
  format,
}: {
  currentAudioTrackBookUuid: string | null
  bookUuid: string
  format: BookFormat
}): BookOpenDecision {
  const takesOverAudio = format !== 'ebook'
  const isSameAudioBook = takesOverAudio && currentAudioTrackBookUuid === bookUuid
  const isAudioLoading = takesOverAudio && !isSameAudioBook
  return {
    isPublicationReady: false,
    takesOverAudio,
    isSameAudioBook,
    isAudioLoading,
    clearAudioState: isAudioLoading,
  }
}
