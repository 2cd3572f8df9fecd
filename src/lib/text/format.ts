import { isDated } from '#app/lib/time/days.ts'

export type CalendarParts = { year: number; month?: number; day?: number }
/** A label with a prominent part and a smaller one beside it. */
export type LabelParts = { primary: string; secondary?: string }
/** A link in a publication's or an audiobook's manifest. */
export type ManifestLink = {
  href: string
  /** Seconds. */
  duration?: number
  bitrate?: number
  properties?: { encrypted?: { originalLength?: number } }
}
type DateValue = number | string | null | undefined

/** The form in which the database stores times, in UTC. */
const STORED_TIME = /^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d$/
const FULL_DATE = /^(\d{4})-(\d\d)-(\d\d)(?:T00:00:00(?:\.000)?Z)?$/

/** Parses a date. One without a time stays on its day in every time zone. */
export function parseCalendarParts(value: DateValue): CalendarParts | undefined {
  if (typeof value === 'number')
    return Number.isInteger(value) && value >= 1000 && value <= 9999 ? { year: value } : undefined
  const text = value?.trim()
  if (!text) return undefined
  if (/^\d{4}$/.test(text)) return { year: Number(text) }
  const [, year, month, day] = FULL_DATE.exec(text) ?? []
  if (year) return { year: Number(year), month: Number(month), day: Number(day) }
  const date = new Date(STORED_TIME.test(text) ? text.replace(' ', 'T') + 'Z' : text)
  if (Number.isNaN(date.getTime())) return undefined
  return { year: date.getFullYear(), month: date.getMonth() + 1, day: date.getDate() }
}

/** Always in the calendar of the year beside it, also in countries with another one. */
const monthAndDay = new Intl.DateTimeFormat(undefined, {
  calendar: 'gregory',
  month: 'short',
  day: 'numeric',
  timeZone: 'UTC',
})
const monthDayLabel = ({ year, month, day }: CalendarParts) =>
  month && day ? monthAndDay.format(Date.UTC(year, month - 1, day)) : undefined

export function formatPublishedParts(value: DateValue): LabelParts | undefined {
  const parts = parseCalendarParts(value)
  if (!parts) return undefined
  const secondary = monthDayLabel(parts)
  return { primary: String(parts.year), ...(secondary && { secondary }) }
}
export function formatDateLabel(value: DateValue) {
  const parts = formatPublishedParts(value)
  return parts?.secondary ? `${parts.secondary}, ${parts.primary}` : parts?.primary
}
export const formatEpochDateLabel = (ms: number | null | undefined) =>
  // The largest valid date
  isDated(ms) && ms <= 8.64e15 ? formatDateLabel(new Date(ms).toISOString()) : undefined

export function formatDurationParts(seconds: number): LabelParts {
  const whole = Math.max(0, seconds)
  const hours = Math.floor(whole / 3600)
  const minutes = `${Math.floor(whole / 60 - 60 * hours)} min`
  return hours > 0 ? { primary: `${hours} hr`, secondary: minutes } : { primary: minutes }
}

/** "1h 5m" */
export function formatHoursMinutes(seconds: number): string {
  const minutes = Math.floor(seconds / 60)
  return minutes < 60 ? `${minutes}m` : `${Math.floor(minutes / 60)}h ${minutes % 60}m`
}

/** The size that an audiobook's manifest states, in bytes. */
function getManifestDeclaredSizeBytes(tracks: readonly ManifestLink[] | null | undefined) {
  const seen = new Set<string>()
  let total = 0
  for (const { href, properties } of tracks ?? []) {
    if (seen.has(href)) continue
    seen.add(href)
    total += Math.max(0, properties?.encrypted?.originalLength ?? 0)
  }
  return total > 0 ? total : undefined
}

const USUAL_BITS_PER_SECOND = 64_000
/** A bitrate up to this is in kilobits. */
const HIGHEST_KILOBITS = 1000

function getEstimatedAudioSizeBytes(tracks: readonly ManifestLink[] | null | undefined) {
  let total = 0
  for (const { duration = 0, bitrate = 0 } of tracks ?? []) {
    if (!(duration > 0)) continue
    const bits = bitrate > HIGHEST_KILOBITS ? bitrate : bitrate > 0 ? bitrate * 1000 : USUAL_BITS_PER_SECOND
    total += (duration * bits) / 8
  }
  return Number.isFinite(total) && total > 0 ? total : undefined
}

/** `storedBytes` is the size that the book's source has told. */
export const getAudioSizeBytes = (
  tracks: readonly ManifestLink[] | null | undefined,
  storedBytes: number | null | undefined,
): number | undefined =>
  getManifestDeclaredSizeBytes(tracks) ?? storedBytes ?? getEstimatedAudioSizeBytes(tracks)

export function formatByteSizeParts(bytes: number | null | undefined): Required<LabelParts> | undefined {
  if (!bytes || !Number.isFinite(bytes) || bytes < 0) return undefined
  const megabytes = bytes / 1_048_576
  const inGigabytes = megabytes >= 1024
  const count = inGigabytes ? megabytes / 1024 : megabytes
  return { primary: (Math.round(count * 10) / 10).toFixed(1), secondary: inGigabytes ? 'GB' : 'MB' }
}

/** "12 B", "3 KB" or "1.2 MB". */
export function formatSmallSize(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`
  return bytes < 2 ** 20 ? `${Math.round(bytes / 1024)} KB` : `${(bytes / 2 ** 20).toFixed(1)} MB`
}

type Names = readonly (readonly [contains: RegExp, label: string])[]
const codecs: Names = [
  [/mpeg/, 'MP3'],
  [/aac|mp4a/, 'AAC'],
  [/flac/, 'FLAC'],
  [/opus/, 'Opus'],
  [/vorbis/, 'Vorbis'],
  [/wav/, 'PCM'],
]
const containers: Names = [
  [/epub\+zip/, 'EPUB'],
  [/audio\/mp4|m4a/, 'MP4/M4A'],
  [/mpeg/, 'MP3'],
  [/ogg/, 'OGG'],
  [/flac/, 'FLAC'],
  [/wav/, 'WAV'],
  [/webm/, 'WebM'],
]
/** The first name whose pattern fits the media type, else the last part of the type. */
function nameFrom(names: Names, type: string | null | undefined) {
  const lower = type?.toLowerCase() ?? ''
  const known = names.find(([contains]) => contains.test(lower))
  return known?.[1] ?? (/^[^/]*\/([^;]+)/.exec(lower)?.[1]?.trim().toUpperCase() || undefined)
}
export const inferCodecFromMime = (type: string | null | undefined) => nameFrom(codecs, type)
export const inferContainerFromMime = (type: string | null | undefined) => nameFrom(containers, type)

/** "1 book", "2 books". */
export const countOf = (count: number, one: string, many = `${one}s`): string =>
  `${count} ${count === 1 ? one : many}`

export const twoDigits = (value: number): string => String(value).padStart(2, '0')
