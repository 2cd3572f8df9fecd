import type { BookFormat, DownloadStatus } from '#app/database/schema.ts'
import { preferredHolderUuid } from '#app/database/servers/preferred-formats.ts'

/* Chooses what to play when a better format than the requested one is available. Only downloaded formats count. */

type Status = DownloadStatus | null | undefined
type OwnReadaloud = { downloadStatus?: Status; generated?: string | null } | null | undefined
type Source = Parameters<typeof preferredHolderUuid>[0][number] & {
  readaloudDownloadStatus?: Status
  readaloudGenerated?: string | null
}
type Sources = readonly Source[] | null | undefined

export const entryHasPlayableReadaloud = (book: { readaloud?: OwnReadaloud; sources?: Sources }): boolean =>
  book.readaloud?.downloadStatus === 'DOWNLOADED' ||
  (book.sources ?? []).some(({ readaloudDownloadStatus }) => readaloudDownloadStatus === 'DOWNLOADED')

/** Returns the readaloud to open instead of an audiobook. A generated voice never replaces a downloaded recording. */
export function readaloudForListen(request: {
  format: BookFormat | null | undefined
  bookUuid: string
  audiobookDownloadStatus: Status
  ownReadaloud: OwnReadaloud
  sources: Sources
}): string | null {
  const { format, bookUuid, audiobookDownloadStatus, ownReadaloud, sources } = request
  if (format !== 'audiobook') return null
  const candidates: Source[] = [
    {
      ...sources?.find((source) => source.bookUuid === bookUuid),
      bookUuid,
      readaloudDownloadStatus: ownReadaloud?.downloadStatus,
      readaloudGenerated: ownReadaloud?.generated,
    },
    ...(sources ?? []).filter((source) => source.bookUuid !== bookUuid),
  ]
  const qualifies = ({ readaloudDownloadStatus, readaloudGenerated }: Source) =>
    readaloudDownloadStatus === 'DOWNLOADED' &&
    !(readaloudGenerated === 'true' && audiobookDownloadStatus === 'DOWNLOADED')
  const playable = candidates.filter(qualifies)
  const [first, ...others] = playable
  const recorded = others.find(({ readaloudGenerated }) => readaloudGenerated !== 'true')
  return (
    preferredHolderUuid(playable, 'readaloud') ??
    (first?.readaloudGenerated === 'true' && recorded ? recorded : first)?.bookUuid ??
    null
  )
}

/** Returns the audiobook to play when an ebook is opened for reading. */
export function autoReadaloudAudioFor(request: {
  format: BookFormat | null | undefined
  autoReadaloudAvailable: boolean
  ebookDownloadStatus: Status
  entryHasReadaloud: boolean
  audioHolderUuid: string | null | undefined
}): string | null {
  if (request.format !== 'ebook' || !request.autoReadaloudAvailable) return null
  if (request.ebookDownloadStatus !== 'DOWNLOADED' || request.entryHasReadaloud) return null
  return request.audioHolderUuid ?? null
}
