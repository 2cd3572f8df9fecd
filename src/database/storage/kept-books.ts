import { sql } from 'kysely'
import { db } from '#app/database/handles.ts'
import { entryMemberUuidsOf } from '#app/database/links/entry-members.ts'

/*
 * Whatever removes downloads by itself (auto-delete, the download limit, the clean-up, a swap to a readaloud) asks here
 * first. It never takes a book that is open, nor files that no server can give again.
 */

/** The open book, with its linked copies: text and narration may come from two of them. */
export const getOpenCopies = async (openBookUuid: string | null): Promise<string[]> =>
  openBookUuid ? [openBookUuid, ...(await entryMemberUuidsOf(openBookUuid))] : []

/** Books without a server, and those with narration made on this device: it goes with the book's text. */
export async function getOnlyCopies(): Promise<string[]> {
  const { rows } = await sql<{ uuid: string }>`select uuid from book
      where server_uuid is null or removed_from_server_at is not null or server_uuid not in (select uuid from server)
    union select book_uuid from readaloud where generated = 'true' and download_status = 'DOWNLOADED'`.execute(
    db,
  )
  return rows.map(({ uuid }) => uuid)
}

/** Returns the books whose downloads only the user may remove. */
export const getKeptBooks = async (openBookUuid: string | null): Promise<Set<string>> =>
  new Set([...(await getOpenCopies(openBookUuid)), ...(await getOnlyCopies())])
