import { db } from '#app/database/handles.ts'
import type { BookFormat, ServerProvider, TableRow } from '#app/database/schema.ts'

/** Whose copy of a book comes first. Providers that aren't listed, and the device's own books, come last. */
export const PROVIDER_ORDER: readonly ServerProvider[] = [
  'lectern_cloud',
  'storyteller_manual',
  'bookorbit_manual',
  'audiobookshelf_manual',
  'plex_manual',
  'opds_manual',
]
export function providerRank(provider: ServerProvider | null): number {
  const rank = PROVIDER_ORDER.findIndex((each) => each === provider)
  return rank < 0 ? PROVIDER_ORDER.length : rank
}

export const getServers = (): Promise<TableRow<'server'>[]> => db.selectFrom('server').selectAll().execute()
/** Fails when there is none. */
export const getServer = (uuid: string): Promise<TableRow<'server'>> =>
  db.selectFrom('server').selectAll().where('uuid', '=', uuid).executeTakeFirstOrThrow()

/** Where a catalogue offers the file. A readaloud has none of its own and takes the audiobook's. */
export async function getBookSourceUrl(bookUuid: string, format: BookFormat): Promise<string | null> {
  const row = await db
    .selectFrom(format === 'ebook' ? 'ebook' : 'audiobook')
    .select('sourceUrl')
    .where('bookUuid', '=', bookUuid)
    .executeTakeFirst()
  return row?.sourceUrl ?? null
}
