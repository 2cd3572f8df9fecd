import { getBookServerFields } from '#app/database/books/lookups.ts'
import { db } from '#app/database/handles.ts'
import { downloadAudiobook } from '#app/features/downloads/runners/audio-files.ts'
import { ensureLocalCovers } from '#app/features/downloads/runners/covers.ts'
import { noDownload, type SourceDownloader } from '#app/features/downloads/runners/download-job.ts'
import { tokenHeader } from '#app/lib/addresses/token-header.ts'
import { ExplainedError } from '#app/lib/errors/failure-code.ts'
import type { PlexClient } from './account/client.ts'
import { askPlexServer } from './account/session.ts'
import { requestAlbum } from './book-import.ts'
import { buildPlexManifest, firstPart, inPlayOrder, plexTrackFilename } from './manifest.ts'
import { findPlexBook, queryPlexChapters } from './stream.ts'
import { plexPartUrl, plexPictureUrl } from './urls.ts'

const NOT_ON_PLEX = 'Book is not associated with a Plex server'

export const plexDownloader: SourceDownloader = {
  source: 'plex',
  logPrefix: '[plexDownloadListener]',
  async accept({ bookUuid }) {
    if (await findPlexBook(bookUuid)) return { format: 'audiobook' }
    const isAlbum = (await getBookServerFields(bookUuid))?.serverBookUuid
    return { error: isAlbum ? 'No token found for this server' : NOT_ON_PLEX }
  },
  async fetch(job) {
    const { bookUuid, book, server, signal, dispatch } = job
    if (!book.serverBookUuid) throw new ExplainedError('refused', NOT_ON_PLEX)
    const ratingKey = book.serverBookUuid
    job.stage = 'fetching_tracks'
    async function readAlbum(client: PlexClient) {
      await requestAlbum(client, { bookUuid, ratingKey })
      return { client, tracks: inPlayOrder(await client.getAlbumTracks(ratingKey)) }
    }
    const { client, tracks } = await dispatch(askPlexServer(server, readAlbum, signal))
    const headers = tokenHeader('plex', client.token)
    const [first] = tracks
    if (!first) throw noDownload(`Plex album ${book.serverBookUuid} has no tracks`)
    const files = tracks.map((track, position) => {
      const part = firstPart(track)
      if (!part) throw noDownload(`Track ${track.ratingKey} has no media parts`)
      const localName = plexTrackFilename(track, position)
      return { remoteUrl: plexPartUrl(client.baseUrl, part), localName, size: part.size || null }
    })
    await downloadAudiobook(job, files, { source: 'plex', credentials: () => ({ headers }) })

    job.stage = 'building_manifest'
    const manifest = buildPlexManifest({ title: first.parentTitle ?? 'Unknown' }, tracks, plexTrackFilename)
    await db
      .updateTable('audiobook')
      .set({ manifest: JSON.stringify(manifest), chaptersSyncedAt: null })
      .where('bookUuid', '=', bookUuid)
      .execute()

    const coverUrl = plexPictureUrl(
      client.baseUrl,
      first.parentThumb || first.grandparentThumb || first.thumb,
    )
    return async () => {
      void queryPlexChapters(bookUuid)
      if (coverUrl) await ensureLocalCovers(job, () => coverUrl, headers)
    }
  },
}
