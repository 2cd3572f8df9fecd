import { sum } from 'es-toolkit/math'
import { normalizeAsin } from '#app/database/books/identifiers.ts'
import { sourceFilenameOf } from '#app/features/sources/source-filename.ts'
import type { PlexMetadata } from './account/records.ts'
import { plexPictureUrl } from './urls.ts'

/* Plex keeps audiobooks in a music library: an album is a book, its artist the author, its tracks the files. */

const AUDIBLE_GUID = /com\.plexapp\.agents\.(?:audnexus|audiobooks|audible):\/\/([^?/_]+)/i

export function plexAlbumAsin({ guid = '' }: Pick<PlexMetadata, 'guid'>): string | null {
  const identifier = AUDIBLE_GUID.exec(guid)?.[1]
  return identifier ? normalizeAsin(identifier) : null
}

export const plexAlbumCoverUrl = (baseUrl: string, { thumb, parentThumb }: PlexMetadata): string | null =>
  plexPictureUrl(baseUrl, thumb || parentThumb)

/** Returns the columns of a book that come from its album. */
export const plexAlbumFields = (album: PlexMetadata, baseUrl: string) => ({
  title: album.title || 'Unknown Title',
  description: album.summary || null,
  audiobookCoverUrl: plexAlbumCoverUrl(baseUrl, album),
  publicationDate: album.originallyAvailableAt ?? (album.year ? String(album.year) : null),
})

export function plexAlbumStatus({ lastViewedAt, viewedLeafCount = 0, leafCount }: PlexMetadata) {
  if (!lastViewedAt) return null
  return leafCount && viewedLeafCount >= leafCount ? 'Completed' : 'Reading'
}

export function plexAudioFacts(tracks: readonly PlexMetadata[]) {
  const parts = tracks.flatMap(({ Media = [] }) => Media.flatMap(({ Part = [] }) => Part))
  return {
    fileSizeBytes: sum(parts.map(({ size = 0 }) => size)) || null,
    durationSeconds: sum(tracks.map(({ duration = 0 }) => duration)) / 1000 || null,
    sourceFilename: sourceFilenameOf(parts.map(({ file }) => file)),
  }
}
