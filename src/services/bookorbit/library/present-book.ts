import type { BookOrbitClient } from '#app/services/bookorbit/client.ts'
import { BookOrbitBookMovedError } from '#app/services/bookorbit/errors.ts'
import type { BookOrbitBook } from '#app/services/bookorbit/records.ts'
import { audioManifest, type BookOrbitAudioManifest } from './audio-manifest.ts'
import { cachedBookOrbitBook } from './queries.ts'

/*
 * A server that was restored from a backup, or set up anew, gives known ids to other books. Until the next sync has
 * found them, nothing may be read or written under such an id.
 */

/** Requests a book's record. Throws if it isn't the book that the last sync found under this id. */
export async function requestOrbitBook(
  client: BookOrbitClient,
  serverUuid: string,
  remoteId: number,
): Promise<BookOrbitBook> {
  const book = await client.book(remoteId)
  const known = await cachedBookOrbitBook(serverUuid, remoteId)
  if (known && known.addedAt !== book.addedAt)
    throw new BookOrbitBookMovedError(`book ${remoteId} is another one now`)
  return book
}

/** The same for an audio manifest, which only has the book's title. */
export async function requestOrbitAudio(
  client: BookOrbitClient,
  serverUuid: string,
  remoteId: number,
): Promise<BookOrbitAudioManifest> {
  const manifest = await audioManifest(client, remoteId)
  const known = await cachedBookOrbitBook(serverUuid, remoteId)
  if (known?.title !== manifest.book.title) await requestOrbitBook(client, serverUuid, remoteId)
  return manifest
}
