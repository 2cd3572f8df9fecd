import { SETTINGS_REGISTRY, type SettingsAvailability } from '#app/features/settings/registry.ts'
import { isSettingAvailable } from '#app/features/settings/search.ts'
import { isRecord } from '#app/lib/json/is-record.ts'

export type ResolvedPatchNote = { text: string; to: string | null }
export type InlineSegment = { type: 'text' | 'bold' | 'italic' | 'underline'; value: string }

const PATCH_NOTE_ROUTE_PATTERN = /^\/?[a-z0-9-]+(\/[a-z0-9-]+)*$/

const isPatchNoteDestination = (value: unknown, availability: SettingsAvailability): value is string =>
  typeof value === 'string' &&
  PATCH_NOTE_ROUTE_PATTERN.test(value) &&
  SETTINGS_REGISTRY.some((entry) => entry.route === value && isSettingAvailable(entry, availability))

/** Returns null for a malformed note. A link to a page that this build lacks becomes plain text. */
export function resolvePatchNote(
  note: unknown,
  availability: SettingsAvailability,
): ResolvedPatchNote | null {
  if (typeof note === 'string') return { text: note, to: null }
  if (!isRecord(note) || typeof note.text !== 'string') return null
  return { text: note.text, to: isPatchNoteDestination(note.to, availability) ? note.to : null }
}

function markedSegment(marked: string): InlineSegment {
  if (marked.startsWith('**')) return { type: 'bold', value: marked.slice(2, -2) }
  if (marked.startsWith('<u>')) return { type: 'underline', value: marked.slice(3, -4) }
  return { type: 'italic', value: marked.slice(1, -1) }
}

export const parseInline = (text: string): InlineSegment[] =>
  text
    // `split` puts the captured markup at the odd indexes
    .split(/(\*\*[^*]+\*\*|_[^_]+_|\*[^*]+\*|<u>.*?<\/u>)/)
    .map((value, index): InlineSegment => (index % 2 ? markedSegment(value) : { type: 'text', value }))
    .filter(({ value }) => value)

export const plainPatchNoteText = (text: string): string =>
  [/\*\*([^*]+)\*\*/g, /<u>(.*?)<\/u>/g, /_([^_]+)_/g, /\*([^*]+)\*/g].reduce(
    (plain, markup) => plain.replace(markup, '$1'),
    text,
  )
