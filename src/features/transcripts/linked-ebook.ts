import { db } from '#app/database/handles.ts'
import { entryMemberUuidsOf } from '#app/database/links/entry-members.ts'
import { valueList } from '#app/database/value-list.ts'

/** Returns the first copy of the audiobook's entry with a downloaded ebook, starting with the book itself. */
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
