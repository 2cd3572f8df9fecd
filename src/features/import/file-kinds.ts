import { sanitizeForFilename } from '#app/core/files/storage-layout.ts'
import {
  extensionOf,
  extensionOfAudioType,
  isAudioExtension,
  lastSegmentOf,
  normalizeMimeType,
} from '#app/lib/files/file-extensions.ts'

export type ImportKind = 'audio' | 'ebook' | 'unknown'

/** What is known about a file before it is read. */
export type FileDescription = {
  uri: string
  name?: string | null
  mimeType?: string | null
  /** The file's first bytes. */
  header?: Uint8Array | null
  size?: number | null
}

/** Sorts "2" before "10". */
export const { compare: compareNames } = new Intl.Collator('en', { numeric: true })

export const EPUB_MIME_TYPES = ['application/epub+zip', 'image/epub']

export const hasSignature = (header: FileDescription['header'], text: string, at = 0): boolean =>
  String.fromCharCode(...(header?.subarray(at, at + text.length) ?? [])) === text

/** In a display name such as "Track #1.mp3", "#" and "?" are ordinary characters. */
const extensionOfName = (name: string | null | undefined) => extensionOf(name?.replace(/[?#]/g, '_'))
export const extensionOfFile = ({ name, uri }: FileDescription): string | null =>
  extensionOfName(name) ?? extensionOf(uri)
export const withoutExtension = (name: string): string => name.replace(/\.[^.]+$/, '')

type Sniffed = { kind: 'ebook' } | { kind: 'audio'; extension: string }

/** Every ZIP archive counts as an ebook here, because only unpacking it shows whether it is an EPUB. */
export function sniffHeader(header: FileDescription['header']): Sniffed | null {
  if (!header || header.length < 4) return null
  const has = (text: string, at?: number) => hasSignature(header, text, at)
  const audio = (extension: string): Sniffed => ({ kind: 'audio', extension })
  if (has('PK\x03\x04')) return { kind: 'ebook' }
  if (has('ftyp', 4)) return audio(has('M4B ', 8) ? '.m4b' : '.m4a')
  if (has('ID3')) return audio('.mp3')
  if (has('fLaC')) return audio('.flac')
  if (has('OggS')) return audio('.ogg')
  if (has('RIFF') && has('WAVE', 8)) return audio('.wav')
  // An MPEG frame sync; ADTS streams have no layer bits
  if (header[0] === 0xff && header[1]! >= 0xe0) return audio(header[1]! & 0b110 ? '.mp3' : '.aac')
  return null
}

/** The header takes precedence over the name, and the name over the MIME type. */
export function importKindFor(file: FileDescription): ImportKind {
  const sniffed = sniffHeader(file.header)
  if (sniffed) return sniffed.kind
  const extension = extensionOfFile(file)
  if (isAudioExtension(extension)) return 'audio'
  if (extension === '.epub') return 'ebook'
  const mimeType = normalizeMimeType(file.mimeType)
  // Browsers call playlists "audio/x-mpegurl" and "audio/x-scpls"
  if (/^audio\/(?!.*(?:url|scpls))/.test(mimeType)) return 'audio'
  return EPUB_MIME_TYPES.includes(mimeType) ? 'ebook' : 'unknown'
}

function audioNameParts({ uri, name, mimeType, header }: FileDescription) {
  const fullName = name?.trim() || (uri.startsWith('content://') ? '' : lastSegmentOf(uri))
  const own = extensionOfName(fullName)
  const named = name?.trim() ? own : extensionOf(uri)
  const sniffed = sniffHeader(header)
  const extension =
    (isAudioExtension(named) ? named : null) ??
    (sniffed?.kind === 'audio' ? sniffed.extension : null) ??
    extensionOfAudioType(mimeType)
  return { base: (own ? withoutExtension(fullName) : fullName).trim(), own, extension }
}

export function audioDisplayNameFor(file: FileDescription): string {
  const { base, own, extension = own ?? '.m4a' } = audioNameParts(file)
  return (base || 'Audiobook') + extension
}

export function audioFileNameFor(file: FileDescription): string {
  const { base, extension = '.m4a' } = audioNameParts(file)
  return sanitizeForFilename(base, 'Audiobook') + extension
}
