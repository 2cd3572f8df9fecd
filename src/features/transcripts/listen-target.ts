import type { BookFormat, DownloadStatus } from '#app/database/schema.ts'
import type { ListenTabKey } from '#app/features/player/listen/listen-tabs.tsx'

/**
 * Returns the ebook to show beside an audiobook: the one that follows it now, else the book's own, else a linked
 * copy's.
 */
export function listenReadTarget(input: {
  format: BookFormat | null | undefined
  bookUuid: string
  ebookDownloadStatus: DownloadStatus | null | undefined
  sources: readonly { bookUuid: string; ebookDownloadStatus?: DownloadStatus | null }[] | null | undefined
  syncingEbookUuid: string | null
}): string | null {
  if (input.format !== 'audiobook') return null
  const copies = [input, ...(input.sources ?? [])]
  return (
    input.syncingEbookUuid ??
    copies.find((copy) => copy.ebookDownloadStatus === 'DOWNLOADED')?.bookUuid ??
    null
  )
}

export const listenTabParam = (tab: string | undefined): ListenTabKey | undefined =>
  (['nowPlaying', 'chapters', 'transcription'] as const).find((key) => key === tab)

export type EbookChoice = { bookUuid: string; downloading: boolean }

/** Returns the copy whose ebook could be downloaded to read along, if none is on the device. */
export function listenEbookToDownload(input: Parameters<typeof listenReadTarget>[0]): EbookChoice | null {
  if (input.format !== 'audiobook' || listenReadTarget(input)) return null
  const copy = [input, ...(input.sources ?? [])].find((each) => each.ebookDownloadStatus)
  const status = copy?.ebookDownloadStatus
  return copy
    ? { bookUuid: copy.bookUuid, downloading: status === 'QUEUED' || status === 'DOWNLOADING' }
    : null
}
