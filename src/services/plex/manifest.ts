import { sumBy } from 'es-toolkit/math'
import { logger } from '#app/core/logging/logger.ts'
import { getAudioMimeType } from '#app/lib/files/file-extensions.ts'
import type { AudiobookManifest, AudioContentsEntry, AudioTrack } from '#app/lib/publication/manifests.ts'
import type { PlexChapter, PlexMetadata } from './account/records.ts'
import { plexPartUrl } from './urls.ts'

const containerToMimeType = (extension: string) =>
  extension === 'wma' ? 'audio/x-ms-wma' : getAudioMimeType(`part.${extension}`)

export const firstPart = (track: PlexMetadata) => track.Media?.[0]?.Part?.[0]

function extensionOf(track: PlexMetadata): string {
  const part = firstPart(track)
  const names = [/\.(\w+)$/.exec(part?.file ?? '')?.[1], part?.container, track.Media?.[0]?.container]
  return names.find((name) => name && /^\w+$/.test(name))?.toLowerCase() ?? 'mp3'
}

/** Sorts by disc first, because track numbers start again on each. */
export const inPlayOrder = (tracks: readonly PlexMetadata[]): PlexMetadata[] =>
  tracks.toSorted((a, b) => (a.parentIndex ?? 1) - (b.parentIndex ?? 1) || (a.index ?? 0) - (b.index ?? 0))

/**
 * Returns a name such as "007_5123.m4b". Its parts come from the server, so characters that could leave the folder are
 * removed.
 */
export const plexTrackFilename = (track: PlexMetadata, position: number): string =>
  `${`${String(track.index ?? position).padStart(3, '0')}_${track.ratingKey}`.replace(/[^\w-]/g, '_')}.${extensionOf(track)}`

/** Returns one entry for each chapter mark, and one for each track without any. */
export function tocWithChapters(
  readingOrder: readonly AudioTrack[],
  marksByTrack: ReadonlyMap<string | undefined, readonly PlexChapter[] | undefined>,
): AudioContentsEntry[] {
  const entries = readingOrder.flatMap(({ href, title, ratingKey }) => {
    const marks = marksByTrack.get(ratingKey)
    return marks?.length
      ? marks.map((mark) => ({
          href: `${href}#t=${(mark.startTimeOffset ?? 0) / 1000}`,
          title: mark.tag || mark.title,
        }))
      : [{ href: `${href}#t=0`, title: title || 'Track' }]
  })
  return entries.map(({ href, title }, at) => ({ href, title: title || `Chapter ${at + 1}` }))
}

type Album = Pick<PlexMetadata, 'title' | 'parentTitle'>

export function buildPlexManifest(
  { title, parentTitle }: Album,
  tracks: readonly PlexMetadata[],
  hrefOf: (track: PlexMetadata, position: number) => string,
): AudiobookManifest {
  const readingOrder = inPlayOrder(tracks).map((track, position) => {
    const bitrate = firstPart(track)?.bitrate ?? track.Media?.[0]?.bitrate
    return {
      href: hrefOf(track, position),
      type: containerToMimeType(extensionOf(track)),
      title: track.title,
      duration: (track.duration ?? 0) / 1000,
      ratingKey: track.ratingKey,
      ...(bitrate && { bitrate }),
    }
  })
  const duration = sumBy(readingOrder, (track) => track.duration)
  const marks = new Map(
    tracks.length === 1 ? tracks.map(({ ratingKey, Chapter }) => [ratingKey, Chapter]) : [],
  )
  return {
    '@context': 'https://readium.org/webpub-manifest/context.jsonld',
    metadata: { title, ...(parentTitle && { author: parentTitle }), duration },
    links: [],
    readingOrder,
    toc: tocWithChapters(readingOrder, marks),
  }
}

/**
 * Builds the manifest for streaming. A track without a file stays in the list, with an address that can't be played.
 */
export const synthesizePlexManifest = (album: Album, tracks: readonly PlexMetadata[], baseUrl: string) =>
  buildPlexManifest(album, tracks, (track) => {
    const part = firstPart(track)
    if (part) return plexPartUrl(baseUrl, part)
    logger.warn(
      `[synthesizePlexManifest] track "${track.title}" (ratingKey=${track.ratingKey}) has no media parts!`,
    )
    return `${baseUrl}/library/metadata/${track.ratingKey}`
  })
