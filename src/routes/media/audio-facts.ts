import { extensionOf } from '#app/lib/files/file-extensions.ts'
import type { AudioTrack } from '#app/lib/publication/manifests.ts'
import { formatByteSizeParts, getAudioSizeBytes } from '#app/lib/text/format.ts'

const codecs = [
  ['mpeg', 'MP3'],
  ['mp4', 'AAC/M4A'],
  ['m4a', 'AAC/M4A'],
  ['m4b', 'AAC/M4A'],
  ['ogg', 'OGG Vorbis'],
  ['flac', 'FLAC'],
  ['wav', 'WAV'],
  ['aac', 'AAC'],
] as const

/** Returns what the media information sheet shows of an audiobook's files. Empty without any. */
export function audioFacts(
  readingOrder: readonly AudioTrack[] | undefined,
  { downloaded, sizeBytes }: { downloaded: boolean; sizeBytes: number | null | undefined },
): { label: string; value: string }[] {
  const first = readingOrder?.[0]
  if (!first) return []
  const { type, href, bitrate = 0 } = first
  const size = formatByteSizeParts(getAudioSizeBytes(readingOrder, sizeBytes))
  const facts = {
    Location: downloaded ? 'On This Device' : 'Streaming',
    Codec: type ? (codecs.find(([mark]) => type.includes(mark))?.[1] ?? type) : 'Unknown',
    // Only from the file's name, because a stream's address can end with its token
    Container: extensionOf(href)?.slice(1).toUpperCase(),
    Bitrate: bitrate > 0 && `${bitrate > 1000 ? Math.round(bitrate / 1000) : bitrate} kbps`,
    'File Size': size && `${size.primary} ${size.secondary}`,
  }
  return Object.entries(facts).flatMap(([label, value]) => (value ? [{ label, value }] : []))
}
