import { db } from '#app/database/handles.ts'
import { entryMemberUuidsOf } from '#app/database/links/entry-members.ts'
import { valueList } from '#app/database/value-list.ts'

/** The first copy of the audiobook's entry whose ebook is downloaded, the book itself before the others. */
export async function findLinkedEbookFor(audioBookUuid: string): Promise<string | null> {
  const members = await entryMemberUuidsOf(audioBookUuid)
  const ebooks = await db
    .selectFrom('ebook')
    .select('bookUuid')
    .where('bookUuid', 'in', valueList(members))
    .where('downloadStatus', '=', 'DOWNLOADED')
    .execute()
  return members.find((uuid) => ebooks.some(({ bookUuid }) => bookUuid === uuid)) ?? null
}
