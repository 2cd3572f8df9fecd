import { clamp, mean } from 'es-toolkit/math'
import { useMemo } from 'react'
import { BOOK_FORMATS } from '#app/database/book-formats.ts'
import type { BookFormat, DownloadStatus } from '#app/database/schema.ts'
import { isDownloadActive } from './download-status.ts'
import { getDownloadedFormats, type WithFormatRows } from './downloaded-formats.ts'
import { getFormatLabel } from './format-texts.ts'

export type OpenMode = 'read' | 'listen'
export type ReadFormat = 'readaloud' | 'ebook'
export type ListenFormat = 'readaloud' | 'audiobook'

type FormatRow = { downloadStatus: DownloadStatus; downloadProgress?: number | null }
type FormatBook = {
  ebook?: FormatRow | null
  audiobook?: FormatRow | null
  readaloud?: (FormatRow & { status: string; generated?: string }) | null
}
type BookFormats = {
  book: FormatBook | null | undefined
  availableFormats: readonly BookFormat[]
  downloadedFormats: readonly BookFormat[]
}

export const getReadOpenFormat = (formats: readonly BookFormat[]): ReadFormat | null =>
  (['readaloud', 'ebook'] as const).find((format) => formats.includes(format)) ?? null
export const getListenOpenFormat = (formats: readonly BookFormat[]): ListenFormat | null =>
  (['readaloud', 'audiobook'] as const).find((format) => formats.includes(format)) ?? null

/** The formats that the book itself offers. A readaloud that is still being aligned is not one of them. */
export const getAvailableFormats = (book: FormatBook): BookFormat[] =>
  BOOK_FORMATS.filter((format) =>
    format === 'readaloud' ? book.readaloud?.status === 'ALIGNED' : book[format],
  )

export const useAvailableFormats = (book: FormatBook | null | undefined): BookFormat[] =>
  useMemo(() => (book ? getAvailableFormats(book) : []), [book])
export const useDownloadedFormats = (book: WithFormatRows | null | undefined): BookFormat[] =>
  useMemo(() => (book ? getDownloadedFormats(book) : []), [book])

export type BookActionModel = {
  readOpenFormat: ReadFormat | null
  /** Only the ebook can be read, and it must be downloaded first. */
  readNeedsDownload: boolean
  listenOpenFormat: ListenFormat | null
  hasDownloadableFormats: boolean
  hasDownloadedFormats: boolean
  availableFormats: readonly BookFormat[]
  downloadedFormats: readonly BookFormat[]
  primaryMode: OpenMode | null
  showDualModeActions: boolean
  showStandaloneDownloadAction: boolean
  hasActiveDownload: boolean
  activeDownloadProgress: number
  activeDownloadButtonLabel: string
}

function activeDownloads({ book, availableFormats }: BookFormats) {
  const active = availableFormats.filter((format) => isDownloadActive(book?.[format]?.downloadStatus))
  const [first] = active
  if (!first)
    return { hasActiveDownload: false, activeDownloadProgress: 0, activeDownloadButtonLabel: 'Download' }
  const verb = book?.[first]?.downloadStatus === 'QUEUED' ? 'Queued' : 'Downloading'
  return {
    hasActiveDownload: true,
    activeDownloadProgress: Math.round(
      mean(active.map((format) => clamp(book?.[format]?.downloadProgress ?? 0, 0, 100))),
    ),
    activeDownloadButtonLabel: active.length > 1 ? 'Downloading Formats' : `${verb} ${getFormatLabel(first)}`,
  }
}

/** Decides which format reading and listening open. The caller says what the book's source can stream. */
export function buildBookActionModel(
  input: BookFormats & { audiobookStreams: boolean; readaloudStreams: boolean; isLinkedCopyHere?: boolean },
): BookActionModel {
  const { availableFormats, downloadedFormats, audiobookStreams } = input
  const offersReadaloud = availableFormats.includes('readaloud')
  const streamedReadaloud = offersReadaloud && input.readaloudStreams ? 'readaloud' : null
  const hasDownloadedFormats = downloadedFormats.length > 0
  const hasDownloadableFormats = availableFormats.length > 0

  const downloadedRead = getReadOpenFormat(downloadedFormats)
  const readNeedsDownload = !downloadedRead && availableFormats.includes('ebook') && !offersReadaloud
  const readOpenFormat = downloadedRead ?? streamedReadaloud ?? (readNeedsDownload ? 'ebook' : null)

  // The readaloud is preferred, so while nothing is downloaded its audiobook isn't streamed
  const waitsForReadaloud = offersReadaloud && !hasDownloadedFormats && !input.isLinkedCopyHere
  const streamedAudiobook = audiobookStreams && !waitsForReadaloud ? 'audiobook' : null
  const listenOpenFormat = getListenOpenFormat(downloadedFormats) ?? streamedReadaloud ?? streamedAudiobook

  const onlyStreams = audiobookStreams && availableFormats.every((format) => format === 'audiobook')
  return {
    readOpenFormat,
    readNeedsDownload,
    listenOpenFormat,
    hasDownloadableFormats,
    hasDownloadedFormats,
    availableFormats,
    downloadedFormats,
    primaryMode: listenOpenFormat ? 'listen' : readOpenFormat ? 'read' : null,
    showDualModeActions: !!readOpenFormat && !!listenOpenFormat,
    showStandaloneDownloadAction: !hasDownloadedFormats && hasDownloadableFormats && !onlyStreams,
    ...activeDownloads(input),
  }
}

export type BookDownloadActionItem = {
  format: BookFormat
  label: string
  state: 'downloaded' | 'inProgress' | 'ready'
}

/** Audio made on this device is left out, unless a download replaces it: the narration actions remove it. */
export const buildBookDownloadActionItems = ({
  book,
  availableFormats,
  downloadedFormats,
}: BookFormats): BookDownloadActionItem[] =>
  availableFormats
    .filter(
      (format) =>
        format !== 'readaloud' ||
        book?.readaloud?.generated !== 'true' ||
        isDownloadActive(book.readaloud.downloadStatus),
    )
    .map((format) => {
      const word = getFormatLabel(format)
      if (downloadedFormats.includes(format)) return { format, label: `Remove ${word}`, state: 'downloaded' }
      return isDownloadActive(book?.[format]?.downloadStatus)
        ? { format, label: `Cancel ${word} download`, state: 'inProgress' }
        : { format, label: `Download ${word}`, state: 'ready' }
    })

const DOWNLOAD_ITEM_ICONS = { downloaded: 'trash', inProgress: 'xmark.circle', ready: 'arrow.down.circle' }
export const getDownloadItemIcon = ({ state }: Pick<BookDownloadActionItem, 'state'>): string =>
  DOWNLOAD_ITEM_ICONS[state]
