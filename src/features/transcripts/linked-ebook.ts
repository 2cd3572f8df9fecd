import { isUsable } from '#app/database/entries/copies.ts'
import { db } from '#app/database/handles.ts'
import { entryMemberUuidsOf } from '#app/database/links/entry-members.ts'
import { pickCopy } from '#app/database/servers/preferred-formats.ts'
import { valueList } from '#app/database/value-list.ts'

/** Returns the copy of the audiobook's entry whose downloaded ebook follows the voice: the one that Read opens. */
export async function findLinkedEbookFor(audioBookUuid: string): Promise<string | null> {
  const members = await entryMemberUuidsOf(audioBookUuid)
  const ebooks = await db
    .selectFrom('ebook')
    .innerJoin('book', 'book.uuid', 'ebook.bookUuid')
    .leftJoin('bookLink', 'bookLink.bookUuid', 'ebook.bookUuid')
    .leftJoin('bookGroup', 'bookGroup.uuid', 'bookLink.groupUuid')
    .leftJoin('server', 'server.uuid', 'book.serverUuid')
    .select([
      'ebook.bookUuid',
      'bookLink.preferredFormats',
      'bookGroup.primaryBookUuid',
      'server.preferredFormats as serverPreferredFormats',
    ])
    .where('ebook.bookUuid', 'in', valueList(members))
    .where('downloadStatus', '=', 'DOWNLOADED')
    // The copies of a server that is switched off open nowhere
    .where((is) => is.or([isUsable('book'), is('book.uuid', '=', audioBookUuid)]))
    .execute()
  const inOrder = ebooks.toSorted((a, b) => members.indexOf(a.bookUuid) - members.indexOf(b.bookUuid))
  return pickCopy(inOrder, 'ebook', inOrder[0]?.primaryBookUuid ?? audioBookUuid)?.bookUuid ?? null
}
