import type { Tag } from './local-api.ts'

/**
 * Provided by every read that shows or depends on a status or a reading position. Changing those invalidates only this
 * tag, which spares the indexes and counts of the whole library. The bare 'Books' invalidates it too.
 */
export const READING_STATE_TAG = { type: 'Books', id: 'READING-STATE' } as const satisfies Tag

/** Home's shelves show single books too: add this tag where you invalidate a book's. */
export const HOME_SHELVES_TAG = { type: 'Books', id: 'HOME-SHELVES' } as const satisfies Tag
export const HOME_SHELF_SOURCES_TAGS = [READING_STATE_TAG, HOME_SHELVES_TAG] as const satisfies Tag[]

export const SERVER_LIST_TAG = { type: 'Servers', id: 'LIST' } as const satisfies Tag

export const bookTags = (uuids: readonly string[]): Tag[] => uuids.map((id) => ({ type: 'Books', id }))

/** The tags to invalidate after a book's metadata has changed. */
export const editedBookTags = (uuids: readonly string[]): Tag[] =>
  uuids.length ? [...bookTags(uuids), HOME_SHELVES_TAG] : []

export const serverSyncedTags = (serverUuid: string): Tag[] => [
  SERVER_LIST_TAG,
  { type: 'Servers', id: serverUuid },
]

export type SyncResult = {
  changed?: boolean
  /** False when no book came or went. */
  membershipChanged?: boolean
  updatedUuids?: readonly string[]
}
/** The tags to invalidate after a sync. If it only changed known books, other lists of books stay valid. */
export function syncedBookTags(serverUuid: string, result?: SyncResult | null): Tag[] {
  const server = serverSyncedTags(serverUuid)
  if (result?.changed === false) return server
  if (result?.membershipChanged !== false || !result.updatedUuids?.length)
    return [...server, 'Books', 'Creators']
  return [...server, 'Creators', ...editedBookTags(result.updatedUuids)]
}
