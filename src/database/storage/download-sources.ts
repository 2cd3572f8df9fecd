import { sql } from 'kysely'
import { bookIsShow } from '#app/database/books/serials.ts'
import { bookOrbitLibraryVisible } from '#app/database/entries/bookorbit-libraries.ts'
import { db } from '#app/database/handles.ts'
import { bookKeySql } from '#app/database/links/book-keys.ts'
import type { Flag } from '#app/database/schema.ts'
import { valueList } from '#app/database/value-list.ts'

/** The facts that decide whether a book may be downloaded from its source. */
export type DownloadSourceState = {
  /** Null for books of this device. */
  serverUuid: string | null
  /** It never came from a server. */
  isImported: boolean
  serverEnabled: Flag | null
  isPodcast: boolean
  /** Servers without libraries are switched as a whole. */
  hasLibraries: boolean
  hasLibraryOn: boolean
}

/** Books that are gone are left out. */
export async function getDownloadSources(
  bookUuids: readonly string[],
): Promise<Map<string, DownloadSourceState>> {
  if (!bookUuids.length) return new Map()
  const libraries = sql`select 1 from server_library where server_uuid = book.server_uuid`
  const rows = await db
    .selectFrom('book')
    .leftJoin('server', 'server.uuid', 'book.serverUuid')
    .select([
      'book.uuid',
      'book.serverUuid',
      'server.enabled as serverEnabled',
      sql<number>`${bookKeySql} is null`.as('isImported'),
      bookIsShow().as('isPodcast'),
      sql<number>`(server.provider is 'bookorbit_manual' or exists (${libraries}))`.as('hasLibraries'),
      sql<number>`(exists (${libraries} and enabled = 'true') and ${bookOrbitLibraryVisible('book', false)})`.as(
        'hasLibraryOn',
      ),
    ])
    .where('book.uuid', 'in', valueList(bookUuids))
    .execute()
  return new Map(
    rows.map(({ uuid, ...state }) => [
      uuid,
      {
        ...state,
        isImported: Boolean(state.isImported),
        isPodcast: Boolean(state.isPodcast),
        hasLibraries: Boolean(state.hasLibraries),
        hasLibraryOn: Boolean(state.hasLibraryOn),
      },
    ]),
  )
}

export const serverIsOn = ({
  serverEnabled,
  hasLibraries,
  hasLibraryOn,
}: Pick<DownloadSourceState, 'serverEnabled' | 'hasLibraries' | 'hasLibraryOn'>): boolean =>
  serverEnabled === 'true' && (!hasLibraries || hasLibraryOn)

export const downloadSourceIsOn = (
  state: DownloadSourceState,
  { podcastsOn }: { podcastsOn: boolean },
): boolean => (podcastsOn || !state.isPodcast) && (state.serverUuid === null || serverIsOn(state))
