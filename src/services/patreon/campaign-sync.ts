import { isEqual } from 'es-toolkit/predicate'
import { deleteBook } from '#app/database/books/book-removal.ts'
import { createBook, setBookAuthorsByNames, updateBook } from '#app/database/books/books.ts'
import { getBookByPatreonPostId } from '#app/database/books/lookups.ts'
import { getSourceMetadata } from '#app/database/books/metadata.ts'
import { listFormerBooks, takeFormerBooks } from '#app/database/books/returning-books.ts'
import { db } from '#app/database/handles.ts'
import { setServerLastSyncedAt } from '#app/database/servers/servers.ts'
import { withSourceLink } from '#app/features/serials/serial-kinds.ts'
import { createSerializer } from '#app/lib/async/serialized.ts'
import { randomUUID } from '#app/platform/random.ts'
import { getCampaigns, type PatreonCampaign, type PatreonMembershipStatus } from './client.ts'
import {
  campaignKey,
  getPatreonCampaignIdsWithBooks,
  type MembershipRow,
  recordPatreonMemberships,
} from './queries.ts'

function isPaidMembership(status: PatreonMembershipStatus): boolean {
  if (status.isFreeMember || status.patronStatus !== 'active_patron') return false
  return status.isFreeTrial || (status.currentlyEntitledAmountCents ?? 1) > 0
}

/**
 * Marks campaigns that are no longer listed as unpaid, unless the answer contains no membership at all, which is
 * probably an error.
 */
function membershipRowsForSync(decided: MembershipRow[], idsWithBooks: readonly string[]): MembershipRow[] {
  if (!decided.length) return []
  const ended = idsWithBooks.filter((id) => !decided.some(({ campaignId }) => campaignId === id))
  return [...decided, ...ended.map((campaignId) => ({ campaignId, paid: false }))]
}

const patreonSourceLink = (description: string | null, { url, name }: PatreonCampaign) =>
  url ? withSourceLink(description, url, `${name} on Patreon`) : description

/**
 * When Patreon was removed, earlier versions left a downloaded book without a server, and made a second one when Patreon
 * was added again. Gives the server the first book, unless the second has been used.
 */
async function adoptDetachedBook(serverUuid: string, patreonPostId: string): Promise<void> {
  const detached = await db
    .selectFrom('book')
    .select('uuid')
    .where('patreonPostId', '=', patreonPostId)
    .where('serverUuid', 'is', null)
    .where('uuid', 'not in', await listFormerBooks())
    .executeTakeFirst()
  if (!detached) return
  const second = await getBookByPatreonPostId(serverUuid, patreonPostId)
  if (second?.position || (second?.ebook && second.ebook.downloadStatus !== 'NONE')) return
  if (second) await deleteBook(second.uuid)
  await updateBook(detached.uuid, { serverUuid })
}

/** Returns true when the book was created or changed. */
async function syncCampaignBook(serverUuid: string, campaign: PatreonCampaign): Promise<boolean> {
  const { name: title, creatorName } = campaign
  const patreonPostId = campaignKey(campaign.id)
  const former = await takeFormerBooks(serverUuid, 'patreonPostId', [patreonPostId])
  await adoptDetachedBook(serverUuid, patreonPostId)
  const book = await getBookByPatreonPostId(serverUuid, patreonPostId)
  const said = book && {
    title: book.title,
    description: book.description,
    authors: book.authors.map(({ name }) => name),
    ...(await getSourceMetadata(book.uuid)),
  }
  const description = patreonSourceLink(said?.description ?? null, campaign)
  if (!book || !said) {
    await createBook(
      {
        uuid: former.get(patreonPostId) ?? randomUUID(),
        title,
        description,
        serverUuid,
        patreonPostId,
        ebookCoverUrl: campaign.avatarUrl,
        publicationDate: campaign.publishedAt,
      },
      {
        ebook: { uuid: randomUUID() },
        creators: [{ uuid: randomUUID(), name: creatorName, fileAs: creatorName, role: 'aut' }],
      },
    )
    return true
  }
  const authorChanged = !isEqual(said.authors, [creatorName])
  if (!authorChanged && said.title === title && said.description === description) return false
  await db.transaction().execute(async (transaction) => {
    await transaction.updateTable('book').set({ title, description }).where('uuid', '=', book.uuid).execute()
    if (authorChanged) await setBookAuthorsByNames(book.uuid, [creatorName], transaction)
  })
  return true
}

/** Runs syncs one after another, because two would each create a book for a new campaign. */
const oneAtATime = createSerializer()

/** Creates a book for each campaign and stores which are paid for. Returns the number of changes. */
export const syncCampaigns = (serverUuid: string): Promise<number> =>
  oneAtATime(serverUuid, async () => {
    const campaigns = await getCampaigns()
    const rows = membershipRowsForSync(
      campaigns.map(({ id, membershipStatus }) => ({
        campaignId: id,
        paid: isPaidMembership(membershipStatus),
      })),
      await getPatreonCampaignIdsWithBooks(serverUuid),
    )
    let synced = (await recordPatreonMemberships(serverUuid, rows)).length
    for (const campaign of campaigns) if (await syncCampaignBook(serverUuid, campaign)) synced++
    await setServerLastSyncedAt(serverUuid)
    return synced
  })
