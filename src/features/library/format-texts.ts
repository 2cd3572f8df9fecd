import type { EntrySource } from '#app/database/entries/entry-books.ts'
import type { BookFormat } from '#app/database/schema.ts'

export const FORMAT_WORD: Readonly<Record<BookFormat, string>> = {
  ebook: 'Ebook',
  audiobook: 'Audiobook',
  readaloud: 'Readaloud',
}
/** The order in which formats are listed. */
export const FORMAT_ORDER = ['readaloud', 'ebook', 'audiobook'] as const satisfies BookFormat[]

export const getFormatLabel = (format: BookFormat): string => FORMAT_WORD[format]
export const isBookFormat = (text: string | undefined): text is BookFormat =>
  FORMAT_ORDER.some((format) => format === text)

type Amount = number | null | undefined
const isPositive = (value: Amount): value is number =>
  typeof value === 'number' && Number.isFinite(value) && value > 0

/** In decimal units. */
export function formatBytes(bytes: Amount): string | null {
  if (!isPositive(bytes)) return null
  if (bytes >= 1e9) return `${(bytes / 1e9).toFixed(1)} GB`
  if (bytes >= 1e6) return `${Math.round(bytes / 1e6)} MB`
  return `${Math.max(1, Math.round(bytes / 1e3))} KB`
}

export function formatLength(seconds: Amount): string | null {
  if (!isPositive(seconds)) return null
  const totalMinutes = Math.round(seconds / 60)
  const hours = Math.floor(totalMinutes / 60)
  const minutes = totalMinutes % 60
  if (!hours) return `${minutes} min`
  return minutes ? `${hours} hr ${minutes} min` : `${hours} hr`
}

const averageBitrateKbps = (bytes: Amount, seconds: Amount): number | null =>
  isPositive(bytes) && isPositive(seconds) ? Math.round((bytes * 8) / seconds / 1000) || null : null

export const formatBitrate = (kbps: Amount): string | null =>
  isPositive(kbps) ? `about ${Math.round(kbps)} kbps` : null

export const bitrateOf = (copy: EntrySource, format: BookFormat): number | null =>
  format === 'audiobook' ? averageBitrateKbps(copy.audiobookSizeBytes, copy.audiobookDurationSeconds) : null

const FILE_TYPE_WORDS = new Map(
  Object.entries({
    epub: 'EPUB',
    kepub: 'EPUB',
    pdf: 'PDF',
    cbz: 'CBZ',
    cbr: 'CBR',
    mobi: 'MOBI',
    azw3: 'AZW3',
    m4b: 'M4B',
    m4a: 'M4A',
    mp4: 'MP4',
    mp3: 'MP3',
    aac: 'AAC',
    flac: 'FLAC',
    ogg: 'OGG',
    oga: 'OGG',
    opus: 'Opus',
    wav: 'WAV',
  }),
)

export function fileTypeOf(copy: EntrySource, format: BookFormat): string | null {
  if (format === 'readaloud') return 'EPUB with audio'
  const extension = /\.([a-z\d]+)$/i.exec(copy[`${format}SourceFilename`]?.trim() ?? '')?.[1] ?? ''
  // Storyteller serves no other kind of ebook
  const fallback = format === 'ebook' && copy.provider === 'storyteller_manual' ? 'EPUB' : null
  return FILE_TYPE_WORDS.get(extension.toLowerCase()) ?? fallback
}
