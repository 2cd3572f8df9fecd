import { decodeUriOrKeep } from './decode-uri.ts'

/** The extension of a file name or URL, in lower case and with its dot. Null when there is none. */
export function extensionOf(nameOrUrl: string | null | undefined): string | null {
  const name = decodeUriOrKeep((nameOrUrl ?? '').split(/[?#]/)[0]!)
    .split('/')
    .at(-1)!
  return /.(\.[a-z\d]{1,5})$/i.exec(name)?.[1]?.toLowerCase() ?? null
}

export const lastSegmentOf = (url: string): string =>
  decodeUriOrKeep(url.split(/[?#]/)[0]!.split('/').at(-1)!)

/** The media type without parameters, in lower case. Empty when there is none. */
export const normalizeMimeType = (type: string | null | undefined): string =>
  (type ?? '').split(';')[0]!.trim().toLowerCase()

/** The audio files that can be imported and played, with their media types. */
const AUDIO_EXTENSIONS: Readonly<Record<string, string>> = {
  '.m4a': 'audio/mp4',
  '.m4b': 'audio/mp4',
  '.mp3': 'audio/mpeg',
  '.mp4': 'audio/mp4',
  '.aac': 'audio/aac',
  '.ogg': 'audio/ogg',
  '.oga': 'audio/ogg',
  '.opus': 'audio/opus',
  '.flac': 'audio/flac',
  '.wav': 'audio/wav',
}
export const isAudioExtension = (extension: string | null): boolean =>
  extension !== null && Object.hasOwn(AUDIO_EXTENSIONS, extension)

/** The extension of a file name, in which "?" and "#" are ordinary characters: "Track #1.mp3". */
const endingOfFile = (name: string) => extensionOf(name.replace(/[?#]/g, ''))
export const isAudioFile = (name: string): boolean => isAudioExtension(endingOfFile(name))
export const getAudioMimeType = (name: string): string =>
  AUDIO_EXTENSIONS[endingOfFile(name) ?? ''] ?? 'audio/mpeg'
