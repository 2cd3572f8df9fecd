import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { canProvide } from '#app/features/library/downloaded-formats.ts'
import { pickHolder } from '#app/features/library/format-rows.ts'
import type { CopiesToPick } from '#app/features/library/open-targets.ts'
import type { ListenTabKey } from '#app/features/player/listen/listen-tabs.tsx'

/** Returns the ebook to show beside an audiobook: the one that Read opens, and that follows the voice. */
export function listenReadTarget(book: CopiesToPick & Pick<EntryBook, 'ebook'>): string | null {
  const { uuid, entryUuid = uuid, ebook, sources } = book
  const here = sources.filter((copy) => copy.ebookDownloadStatus === 'DOWNLOADED')
  // A book whose server is switched off isn't among its copies
  const own = ebook?.downloadStatus === 'DOWNLOADED' ? uuid : null
  return pickHolder(here, 'ebook', entryUuid)?.bookUuid ?? own
}

export const listenTabParam = (tab: string | undefined): ListenTabKey | undefined =>
  (['nowPlaying', 'chapters', 'transcription'] as const).find((key) => key === tab)

export type EbookChoice = { bookUuid: string; downloading: boolean }

/** Returns the copy whose ebook could be downloaded to read along, if none is on the device. */
export function listenEbookToDownload({ uuid, entryUuid = uuid, sources }: CopiesToPick): EbookChoice | null {
  if (sources.some((copy) => copy.ebookDownloadStatus === 'DOWNLOADED')) return null
  const copies = sources.filter((copy) => canProvide(copy, 'ebook'))
  const copy = pickHolder(copies, 'ebook', entryUuid)
  const status = copy?.ebookDownloadStatus
  return copy
    ? { bookUuid: copy.bookUuid, downloading: status === 'QUEUED' || status === 'DOWNLOADING' }
    : null
}
