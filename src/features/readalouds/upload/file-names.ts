export type UploadKind = 'epub' | 'audio'
export type UploadFile = { uri: string; name: string; mimeType?: string | null; size?: number | null }
type Named = Pick<UploadFile, 'name' | 'mimeType'>

const EXTENSIONS: Record<UploadKind, string[]> = {
  epub: ['.epub'],
  audio: '.mp3 .m4a .m4b .mp4 .aac .opus .ogg .oga .mogg .wav .aiff .flac .alac .weba .zip'.split(' '),
}
const AUDIO_EXTENSION_BY_TYPE: Partial<Record<string, string>> = { 'audio/mpeg': '.mp3', 'audio/aac': '.aac' }
const SIZE_UNITS = ['B', 'KB', 'MB', 'GB', 'TB']

const extensionOf = (name: string) => /\.[^.]+$/.exec(name.trim())?.[0].toLowerCase() ?? ''
const isMp4Name = (name: string) => ['.m4b', '.m4a'].includes(extensionOf(name))

/** Formats a size in units of 1024. Returns null when it is unknown or 0. */
export function formatFileSize(bytes: number | null | undefined): string | null {
  if (!bytes || bytes < 0 || !Number.isFinite(bytes)) return null
  let [value, unit] = [bytes, 0]
  for (; value >= 1024 && unit < SIZE_UNITS.length - 1; unit++) value /= 1024
  return `${value.toFixed(unit && value < 100 ? 1 : 0)} ${SIZE_UNITS[unit]}`
}

/** Adds a missing extension, by which the server distinguishes ebooks from audio. */
export function ensureUploadFilename(file: Named, kind: UploadKind): string {
  const name = inferDisplayName(file, kind === 'epub' ? 'book' : 'audiobook')
  if (EXTENSIONS[kind].includes(extensionOf(name))) return name
  return name + (kind === 'epub' ? '.epub' : (AUDIO_EXTENSION_BY_TYPE[file.mimeType ?? ''] ?? '.m4b'))
}

export const inferDisplayName = ({ name }: Named, fallback: string): string => name.trim() || fallback

export function inferMimeTypeLabel({ name, mimeType }: Named, kind: UploadKind): string | null {
  if (mimeType) return mimeType
  if (kind === 'epub') return extensionOf(name) === '.epub' ? 'application/epub+zip' : null
  return isMp4Name(name) ? 'audio/mp4' : null
}

export const isSupportedEpubFile = ({ name, mimeType }: Named): boolean =>
  extensionOf(name) === '.epub' || mimeType === 'application/epub+zip' || mimeType === 'image/epub'

export const isSupportedAudioFile = ({ name, mimeType }: Named): boolean =>
  isMp4Name(name) || mimeType === 'audio/mp4' || mimeType === 'video/mp4'
