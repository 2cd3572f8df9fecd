import type { BookFormat } from '#app/database/schema.ts'
import {
  type EntryFormatRow,
  summarizeEntryFormats,
  SUMMARY_FORMAT_ORDER,
} from '#app/features/library/format-rows.ts'
import { FORMAT_WORD } from '#app/features/library/format-texts.ts'
import { getTotalDuration } from '#app/lib/publication/locator-fractions.ts'
import type { AudiobookManifest, PublicationManifest } from '#app/lib/publication/manifests.ts'
import {
  formatByteSizeParts,
  formatDurationParts,
  formatPublishedParts,
  getAudioSizeBytes,
  inferCodecFromMime,
  inferContainerFromMime,
} from '#app/lib/text/format.ts'
import type { PageBook, BookState } from './book-state.ts'
import type { MetadataCardId } from './card-order.ts'

export type MetadataCard = {
  id: MetadataCardId
  label: string
  primary?: string
  secondary?: string
  lines?: string[]
}
type Formats = Pick<BookState, 'formatRows' | 'availableFormats' | 'downloadedFormats'>

/** Returns the names of the formats on the device, and of those that are only on a server. */
export function formatWords({ formatRows, availableFormats, downloadedFormats }: Formats) {
  const { downloaded, cloud } = formatRows.length
    ? summarizeEntryFormats(formatRows)
    : {
        downloaded: SUMMARY_FORMAT_ORDER.filter((format) => downloadedFormats.includes(format)),
        cloud: SUMMARY_FORMAT_ORDER.filter(
          (format) => availableFormats.includes(format) && !downloadedFormats.includes(format),
        ),
      }
  const toWords = (formats: BookFormat[]) => formats.map((format) => FORMAT_WORD[format])
  return { downloaded: toWords(downloaded), cloud: toWords(cloud) }
}

/** Returns 0 while the audio is being generated, as it isn't known yet how long it will be. */
export const secondsOfAudio = (manifest: AudiobookManifest | null): number =>
  manifest?.metadata?.unfinished ? 0 : getTotalDuration(manifest?.readingOrder)

/** Returns the length of the audio. Uses the book's own manifest only if the audio isn't a linked copy's. */
function measureAudio(book: PageBook, manifest: AudiobookManifest | null, row: EntryFormatRow | null) {
  const tracks = manifest?.readingOrder
  const ownSeconds = secondsOfAudio(manifest)
  const rowContainer = row?.format === 'audiobook' ? row.fileType : null
  if (row && !row.holderIsOwn)
    return {
      seconds: row.lengthSeconds ?? ownSeconds,
      bytes: row.sizeBytes,
      codec: null,
      container: rowContainer,
    }
  const mediaType = tracks?.find(({ type }) => type)?.type
  return {
    seconds: ownSeconds || (row?.lengthSeconds ?? 0),
    bytes: getAudioSizeBytes(tracks, row?.sizeBytes ?? book.audiobook?.fileSizeBytes),
    codec: inferCodecFromMime(mediaType),
    container: inferContainerFromMime(mediaType) ?? rowContainer,
  }
}

export function buildMetadataCards(
  book: PageBook,
  formats: Formats,
  {
    audioManifest,
    textManifest,
    totalPages,
  }: {
    audioManifest: AudiobookManifest | null
    textManifest: PublicationManifest | null
    totalPages: number
  },
): MetadataCard[] {
  const { seconds, bytes, codec, container } = measureAudio(
    book,
    audioManifest,
    summarizeEntryFormats(formats.formatRows).audio,
  )
  const { downloaded, cloud } = formatWords(formats)
  const hasText =
    !!(textManifest ?? book.ebook) ||
    formats.formatRows.some((row) => row.format === 'ebook' && row.holderUuid)
  const lengthInPages = totalPages > 0 && {
    primary: String(totalPages),
    secondary: totalPages === 1 ? 'page' : 'pages',
  }

  const card = (
    id: MetadataCardId,
    label: string,
    values: Omit<MetadataCard, 'id' | 'label'> | false | undefined,
  ) => (values ? [{ id, label, ...values }] : [])
  return [
    ...card('published', 'Published', formatPublishedParts(book.publicationDate)),
    ...card('length', 'Length', seconds > 0 ? formatDurationParts(seconds) : lengthInPages),
    ...card('fileSize', 'File Size', formatByteSizeParts(bytes)),
    ...card('downloadedFormats', 'Downloaded Formats', downloaded.length > 0 && { lines: downloaded }),
    ...card('cloudFormats', 'Cloud Formats', cloud.length > 0 && { lines: cloud }),
    ...card('codec', 'Codec', !!codec && { primary: codec }),
    ...card('container', hasText ? 'Audio Container' : 'Container', !!container && { primary: container }),
    ...card('pages', 'Pages', totalPages > 0 && seconds > 0 && { primary: String(totalPages) }),
  ]
}
