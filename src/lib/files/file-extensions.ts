import { decodeUriOrKeep } from '#app/lib/addresses/decode-uri.ts'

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

/**
 * The audio files that can be imported and played, with their media types. They are served with the first one; the others
 * come from servers and systems.
 */
const AUDIO_TYPES: Readonly<Record<string, readonly [string, ...string[]]>> = {
  '.m4a': ['audio/mp4', 'audio/x-m4a', 'audio/m4a', 'audio/mp4a-latm'],
  '.m4b': ['audio/mp4', 'audio/x-m4b', 'audio/m4b'],
  '.mp3': ['audio/mpeg', 'audio/mp3', 'audio/mpeg3', 'audio/x-mpeg'],
  '.mp4': ['audio/mp4'],
  '.aac': ['audio/aac', 'audio/aacp', 'audio/x-aac'],
  '.ogg': ['audio/ogg'],
  '.oga': ['audio/ogg'],
  '.opus': ['audio/opus'],
  '.flac': ['audio/flac', 'audio/x-flac'],
  '.wav': ['audio/wav', 'audio/x-wav', 'audio/vnd.wave'],
}
/** The extension for an audio file of this media type, with its dot. */
export const extensionOfAudioType = (type: string | null | undefined): string | undefined =>
  Object.keys(AUDIO_TYPES).find((extension) => AUDIO_TYPES[extension]!.includes(normalizeMimeType(type)))
export const isAudioExtension = (extension: string | null): boolean =>
  extension !== null && Object.hasOwn(AUDIO_TYPES, extension)

/** The extension of a file name, in which "?" and "#" are ordinary characters: "Track #1.mp3". */
const endingOfFile = (name: string) => extensionOf(name.replace(/[?#]/g, ''))
export const isAudioFile = (name: string): boolean => isAudioExtension(endingOfFile(name))
export const getAudioMimeType = (name: string): string =>
  AUDIO_TYPES[endingOfFile(name) ?? '']?.[0] ?? 'audio/mpeg'
