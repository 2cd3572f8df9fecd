import type { EntryBook } from '#app/database/entries/entry-books.ts'
import type { BookFormat, DownloadStatus } from '#app/database/schema.ts'
import { pickCopy } from '#app/database/servers/preferred-formats.ts'
import { pickHolder } from '#app/features/library/format-rows.ts'
import type { ListenTabKey } from '#app/features/player/listen/listen-tabs.tsx'

type Copy = Parameters<typeof pickCopy>[0][number] & { ebookDownloadStatus?: DownloadStatus | null }

/** Returns the ebook to show beside an audiobook: the one that follows it now, else the one that Read opens. */
export function listenReadTarget(input: {
  format: BookFormat | null | undefined
  bookUuid: string
  /** The copy that represents the entry, if it may be another one. */
  entryUuid?: string
  ebookDownloadStatus: DownloadStatus | null | undefined
  sources: readonly Copy[] | null | undefined
  syncingEbookUuid: string | null
}): string | null {
  if (input.format !== 'audiobook') return null
  const here = copiesOf(input).filter((copy) => copy.ebookDownloadStatus === 'DOWNLOADED')
  return (
    input.syncingEbookUuid ?? pickCopy(here, 'ebook', input.entryUuid ?? input.bookUuid)?.bookUuid ?? null
  )
}

/** The sources contain the book itself, unless it is still being read. */
const copiesOf = ({ sources, ...own }: Copy & { sources: readonly Copy[] | null | undefined }): Copy[] =>
  sources?.some(({ bookUuid }) => bookUuid === own.bookUuid) ? [...sources] : [own, ...(sources ?? [])]

export const listenTabParam = (tab: string | undefined): ListenTabKey | undefined =>
  (['nowPlaying', 'chapters', 'transcription'] as const).find((key) => key === tab)

export type EbookChoice = { bookUuid: string; downloading: boolean }

/** Returns the copy whose ebook could be downloaded to read along, if none is on the device. */
export function listenEbookToDownload({
  uuid,
  entryUuid = uuid,
  sources,
}: Pick<EntryBook, 'uuid' | 'sources'> & { entryUuid?: string }): EbookChoice | null {
  if (sources.some((copy) => copy.ebookDownloadStatus === 'DOWNLOADED')) return null
  const copy = pickHolder(sources, 'ebook', entryUuid)
  const status = copy?.ebookDownloadStatus
  return copy
    ? { bookUuid: copy.bookUuid, downloading: status === 'QUEUED' || status === 'DOWNLOADING' }
    : null
}
