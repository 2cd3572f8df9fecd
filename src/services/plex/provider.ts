import { setBookAuthorsByNames } from '#app/database/books/books.ts'
import { db } from '#app/database/handles.ts'
import { deleteDownloadedFiles } from '#app/database/storage/book-files.ts'
import { removeBookDownloadRows } from '#app/database/storage/download-rows.ts'
import { updateRows } from '#app/database/update-rows.ts'
import { whileDownloadsStopped } from '#app/features/downloads/claims.ts'
import type { Provider } from '#app/services/providers.ts'
import { findPlexClient, plexClientOf } from './account/client.ts'
import { renewPlexAccess } from './account/session.ts'
import { plexAlbumFields } from './albums.ts'
import { isAlbumOfBook } from './book-import.ts'
import { plexDownloader } from './download.ts'
import { plexMetadata } from './metadata.ts'
import { plexProgress } from './progress.ts'
import { openPlexStream, queryPlexChapters } from './stream.ts'
import { runPlexSync } from './sync-endpoints.ts'
import { plexPictureUrl } from './urls.ts'

export const provider: Provider = {
  metadata: plexMetadata,
  // A library with as many albums as before and no newer ones counts as unchanged
  sync: (serverUuid, dispatch, { force, isBookLost } = {}) =>
    runPlexSync(serverUuid, dispatch, { force: force || isBookLost }),
  askAccount: (serverUuid, dispatch) => dispatch(renewPlexAccess(serverUuid)),
  download: plexDownloader,
  progress: plexProgress,
  audioManifest: queryPlexChapters,
  openStream: openPlexStream,

  /** Deletes the downloads. Unlike those of other sources, they don't stay when their server is removed. */
  async beforeDelete({ uuid }) {
    const books = await db
      .selectFrom('book')
      .innerJoin('audiobook', 'audiobook.bookUuid', 'book.uuid')
      .select('book.uuid')
      .where('serverUuid', '=', uuid)
      .where('downloadStatus', '<>', 'NONE')
      .execute()
    for (const book of books)
      await whileDownloadsStopped(book.uuid, ['audiobook'], async () => {
        await removeBookDownloadRows(book.uuid)
        await deleteDownloadedFiles(book.uuid)
      })
  },

  async refreshBook(server, { bookUuid, serverBookUuid }) {
    const client = await plexClientOf(server)
    const album = await client.getMetadata(serverBookUuid)
    if (album.type !== 'album' || !(await isAlbumOfBook(bookUuid, album))) return false
    await db.transaction().execute(async (transaction) => {
      await updateRows(transaction, 'book', { uuid: bookUuid }, plexAlbumFields(album, client.baseUrl))
      await setBookAuthorsByNames(bookUuid, album.parentTitle ? [album.parentTitle] : [], transaction)
    })
    return true
  },

  /** Reads the artist of one of the author's albums. */
  async authorInfo(server, { serverBookKey }) {
    const client = await findPlexClient(server)
    if (!client || !serverBookKey) return null
    const { parentRatingKey } = await client.getMetadata(serverBookKey)
    if (!parentRatingKey) return null
    const { thumb, art, summary } = await client.getMetadata(parentRatingKey)
    return { imageUrl: plexPictureUrl(client.baseUrl, thumb || art), bio: summary?.trim() || null }
  },
}
