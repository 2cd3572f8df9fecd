import { reapplyMetadataOverrides } from '#app/database/books/metadata.ts'
import { db } from '#app/database/handles.ts'
import { getServer } from '#app/database/servers/servers.ts'
import { upsertServerLibraryBooks } from '#app/features/sources/catalog-import.ts'
import { createKeyedSingleFlight } from '#app/lib/async/single-flight.ts'
import { hasPassed } from '#app/lib/time/has-passed.ts'
import { type BookOrbitBook, storedAccess } from '#app/services/bookorbit/records.ts'
import { bookOrbitClient } from '#app/services/bookorbit/session.ts'
import { readOrbitCache, writeOrbitCache } from '#app/services/bookorbit/state-cache.ts'
import { canEditLibrary, mapBook } from './mapping.ts'
import { requestOrbitBook } from './present-book.ts'
import { cachedBookOrbitBook, findOrbitCopy, rememberBookOrbitBooks } from './queries.ts'

const DETAIL_LOADED_AT = 'detail-loaded-at'
const DETAIL_FRESH_MS = 300_000

/**
 * Stores a book's details. Unlike an item of the catalogue they are complete, so a missing description or subtitle is
 * removed.
 */
async function applyBookOrbitDetail(
  serverUuid: string,
  baseUrl: string,
  book: BookOrbitBook,
  writeIsbn = true,
): Promise<void> {
  await rememberBookOrbitBooks(serverUuid, [book])
  const mapped = mapBook(baseUrl, book, true)
  await upsertServerLibraryBooks(serverUuid, [mapped])
  await db.transaction().execute(async (transaction) => {
    const written = await transaction
      .updateTable('book')
      .set({
        description: book.description,
        subtitle: book.subtitle,
        ...(writeIsbn && { isbn13: mapped.isbn13 }),
      })
      .where('serverUuid', '=', serverUuid)
      .where('opdsEntryId', '=', mapped.remoteId)
      .returning('uuid')
      .execute()
    await reapplyMetadataOverrides(
      transaction,
      written.map(({ uuid }) => uuid),
    )
  })
  await writeOrbitCache(serverUuid, book.id, DETAIL_LOADED_AT, Date.now())
}

export async function refreshBookOrbitBook(
  serverUuid: string,
  remoteId: number,
  writeIsbn = true,
): Promise<void> {
  const client = await bookOrbitClient(serverUuid)
  await applyBookOrbitDetail(
    serverUuid,
    client.baseUrl,
    await requestOrbitBook(client, serverUuid, remoteId),
    writeIsbn,
  )
}

const oncePerBook = createKeyedSingleFlight<boolean>()
/** Reads a book's details at most once in five minutes. Returns whether it did. */
export const ensureBookOrbitBookDetails = (bookUuid: string): Promise<boolean> =>
  oncePerBook(bookUuid, async () => {
    const copy = await findOrbitCopy(bookUuid)
    if (!copy) return false
    const loadedAt = await readOrbitCache(copy.serverUuid, copy.remoteId, DETAIL_LOADED_AT)
    if (typeof loadedAt === 'number' && !hasPassed(DETAIL_FRESH_MS, loadedAt)) return false
    await refreshBookOrbitBook(copy.serverUuid, copy.remoteId, false)
    return true
  })

/** Returns whether the account may edit the book, according to the last sync. Never rejects. */
export async function bookOrbitEditAllowed(bookUuid: string): Promise<boolean> {
  try {
    const copy = await findOrbitCopy(bookUuid)
    if (!copy) return false
    const book = await cachedBookOrbitBook(copy.serverUuid, copy.remoteId)
    const access = storedAccess((await getServer(copy.serverUuid)).userPermissions)
    return !!book && !!access && canEditLibrary(access, book.libraryId)
  } catch {
    return false
  }
}
