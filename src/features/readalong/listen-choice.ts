import type { EntryBook } from '#app/database/entries/entry-books.ts'
import type { BookFormat, DownloadStatus } from '#app/database/schema.ts'
import { homeOpenTargets } from '#app/features/library/open-targets.ts'

/* Chooses what opens in place of an audiobook or an ebook, if something better is downloaded. */

export const entryHasPlayableReadaloud = ({ readaloud, sources }: EntryBook): boolean =>
  readaloud?.downloadStatus === 'DOWNLOADED' ||
  sources.some((copy) => copy.readaloudDownloadStatus === 'DOWNLOADED')

/** Returns the copy whose readaloud Listen opens instead of an audiobook. */
export function readaloudForListen(book: EntryBook): string | null {
  const { listen } = homeOpenTargets(book, { streams: false })
  return listen?.format === 'readaloud' ? listen.bookUuid : null
}

/** Returns the audiobook to play beside an ebook that is opened for reading. */
export function autoReadaloudAudioFor(request: {
  format: BookFormat | undefined
  /** Whether the text can follow the voice on this device. */
  autoReadaloudAvailable: boolean
  ebookDownloadStatus: DownloadStatus | undefined
  entryHasReadaloud: boolean
  audioHolderUuid: string | undefined
}): string | null {
  if (request.format !== 'ebook' || !request.autoReadaloudAvailable) return null
  if (request.ebookDownloadStatus !== 'DOWNLOADED' || request.entryHasReadaloud) return null
  return request.audioHolderUuid ?? null
}
