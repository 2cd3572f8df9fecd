import { uniq } from 'es-toolkit/array'
import { useMemo } from 'react'
import type { EntryBook, EntrySource } from '#app/database/entries/entry-books.ts'
import type { DownloadStatus } from '#app/database/schema.ts'
import { isDownloadActive } from '#app/features/library/download-status.ts'
import { canProvide } from '#app/features/library/downloaded-formats.ts'
import { offersServerReadaloud, pickHolder } from '#app/features/library/format-rows.ts'
import { showConfirmation } from '#app/platform/display/dialogs.ts'

const REPLACED_FORMATS = ['ebook', 'audiobook'] as const
type ReplacedFormat = (typeof REPLACED_FORMATS)[number]

/** Describes whether a readaloud on a server can replace an entry's downloaded ebook and audiobook. */
export type ReadaloudSwapOffer = {
  eligible: boolean
  holderUuid: string | null
  replaces: { bookUuid: string; format: ReplacedFormat }[]
  /** Those that will be gone. An imported file stays, because no server has it. */
  replacesFormats: ReplacedFormat[]
  readaloudDownloadStatus: DownloadStatus
  readaloudDownloadProgress: number
}

const NO_OFFER: ReadaloudSwapOffer = {
  eligible: false,
  holderUuid: null,
  replaces: [],
  replacesFormats: [],
  readaloudDownloadStatus: 'NONE',
  readaloudDownloadProgress: 0,
}

function findHolder({ uuid, sources }: EntryBook): EntrySource | undefined {
  const copy = pickHolder(
    sources.filter(({ readaloudGenerated }) => readaloudGenerated !== 'true'),
    'readaloud',
    uuid,
  )
  if (copy && canProvide(copy, 'readaloud')) return copy
  const recorded = sources.find(offersServerReadaloud)
  // Until it replaces the recording, both have one row
  return recorded && !isDownloadActive(recorded.readaloudDownloadStatus)
    ? { ...recorded, readaloudDownloadStatus: 'NONE', readaloudDownloadProgress: 0 }
    : recorded
}

export function deriveReadaloudSwapOffer(book: EntryBook): ReadaloudSwapOffer {
  const holder = findHolder(book)
  if (!holder) return NO_OFFER
  const readaloudDownloadStatus = holder.readaloudDownloadStatus ?? 'NONE'
  const replaces = REPLACED_FORMATS.flatMap((format) => {
    const copies = book.sources.filter((copy) => copy[`${format}DownloadStatus`] === 'DOWNLOADED')
    return copies.map(({ bookUuid }) => ({ bookUuid, format }))
  })
  return {
    holderUuid: holder.bookUuid,
    readaloudDownloadStatus,
    readaloudDownloadProgress: holder.readaloudDownloadProgress ?? 0,
    eligible: readaloudDownloadStatus !== 'DOWNLOADED' && replaces.length > 0,
    replaces,
    replacesFormats: uniq(
      replaces.flatMap(({ bookUuid, format }) =>
        (book.sources.find((copy) => copy.bookUuid === bookUuid) ?? book).serverUuid ? [format] : [],
      ),
    ),
  }
}

/** Asks before a download that deletes the audio that was generated here. */
export const confirmReplacedRecording = (message: string | undefined): Promise<boolean> =>
  showConfirmation('Replace Generated Audio?', message, 'Replace', { destructive: true })

export const useReadaloudSwapOffer = (book: EntryBook): ReadaloudSwapOffer =>
  useMemo(() => deriveReadaloudSwapOffer(book), [book])
