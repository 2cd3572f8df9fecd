import { uniq } from 'es-toolkit/array'
import { getSourceMetadata } from '#app/database/books/metadata.ts'
import { bookIsHiddenFreePatreon } from '#app/database/books/serials.ts'
import { logSkippedWrite, parentExists } from '#app/database/guarded-writes.ts'
import { db } from '#app/database/handles.ts'

export type MembershipRow = { campaignId: string; paid: boolean }

const CAMPAIGN_PREFIX = 'campaign:'
/** Returns the value of `patreonPostId` for a campaign's book. */
export const campaignKey = (campaignId: string): string => CAMPAIGN_PREFIX + campaignId
const campaignIdOf = (key: string | null | undefined): string | null =>
  (key?.startsWith(CAMPAIGN_PREFIX) && key.slice(CAMPAIGN_PREFIX.length)) || null

const campaignBooks = () => db.selectFrom('book').where('book.patreonPostId', 'like', campaignKey('%'))

export async function getPatreonCampaignIdsWithBooks(serverUuid: string): Promise<string[]> {
  const books = await campaignBooks().select('patreonPostId').where('serverUuid', '=', serverUuid).execute()
  return books.flatMap(({ patreonPostId }) => campaignIdOf(patreonPostId) ?? [])
}

export async function getCampaignIdOfBook(bookUuid: string): Promise<string | null> {
  const book = await campaignBooks().select('patreonPostId').where('uuid', '=', bookUuid).executeTakeFirst()
  return campaignIdOf(book?.patreonPostId)
}

/** Returns the downloaded campaign books that the library shows. */
export async function booksToKeepUpToDate(serverUuid: string) {
  const books = await campaignBooks()
    .innerJoin('ebook', 'ebook.bookUuid', 'book.uuid')
    .select(['book.uuid', 'book.title', 'book.patreonPostId'])
    .where('book.serverUuid', '=', serverUuid)
    .where('ebook.downloadStatus', '=', 'DOWNLOADED')
    .where((where) => where.not(bookIsHiddenFreePatreon()))
    .execute()
  return books.flatMap(({ uuid, title, patreonPostId }) => {
    const campaignId = campaignIdOf(patreonPostId)
    return campaignId ? { bookUuid: uuid, campaignId, title: title || 'Untitled' } : []
  })
}

async function authorsOf(bookUuid: string): Promise<string[]> {
  const creators = await db
    .selectFrom('bookToCreator')
    .innerJoin('creator', 'creator.uuid', 'bookToCreator.creatorUuid')
    .select('creator.name')
    .where('bookUuid', '=', bookUuid)
    .execute()
  return creators.map(({ name }) => name)
}

/** The campaign's creators, also under the names that the user has given them. Either can be followed. */
export const getCampaignCreatorNames = async (bookUuid: string): Promise<string[]> => [
  ...((await getSourceMetadata(bookUuid)).authors ?? []),
  ...(await authorsOf(bookUuid)),
]

/** As Patreon names them. */
export async function listPatreonCreatorNames(): Promise<string[]> {
  const books = await campaignBooks()
    .innerJoin('server', 'server.uuid', 'book.serverUuid')
    .select('book.uuid')
    .where('server.provider', '=', 'patreon_manual')
    .execute()
  const names = await Promise.all(
    books.map(async ({ uuid }) => (await getSourceMetadata(uuid)).authors ?? (await authorsOf(uuid))),
  )
  return uniq(names.flat()).toSorted()
}

async function getPatreonMemberships(serverUuid: string): Promise<Map<string, boolean>> {
  const rows = await db
    .selectFrom('patreonMembership')
    .select(['campaignId', 'paid'])
    .where('serverUuid', '=', serverUuid)
    .execute()
  return new Map(rows.map(({ campaignId, paid }) => [campaignId, paid === 1]))
}

/**
 * Returns the rows that changed. A membership that has ended stays recorded as paid while the texts that it brought are on
 * the device: otherwise their book would be hidden.
 */
export async function recordPatreonMemberships(
  serverUuid: string,
  rows: readonly MembershipRow[],
  updatedAt = Date.now(),
): Promise<MembershipRow[]> {
  const stored = await getPatreonMemberships(serverUuid)
  const held = new Set((await booksToKeepUpToDate(serverUuid)).map(({ campaignId }) => campaignId))
  const changed = rows.filter(
    ({ campaignId, paid }) =>
      stored.get(campaignId) !== paid && (paid || !stored.get(campaignId) || !held.has(campaignId)),
  )
  if (!changed.length) return changed
  await db.transaction().execute(async (transaction) => {
    if (await parentExists(transaction, { table: 'server', uuid: serverUuid }))
      await transaction
        .insertInto('patreonMembership')
        .values(
          changed.map(({ campaignId, paid }) => ({ serverUuid, campaignId, paid: paid ? 1 : 0, updatedAt })),
        )
        .onConflict((conflict) =>
          conflict
            .columns(['serverUuid', 'campaignId'])
            .doUpdateSet((row) => ({ paid: row.ref('excluded.paid'), updatedAt })),
        )
        .execute()
    else logSkippedWrite('recordPatreonMemberships', 'server')
  })
  return changed
}
