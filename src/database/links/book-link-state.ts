import { withDecodedTitle } from '#app/database/books/book-query.ts'
import { db } from '#app/database/handles.ts'
import type { DownloadStatus, ServerProvider } from '#app/database/schema.ts'
import { providerRank } from '#app/database/servers/provider-facts.ts'
import { linkKeySql } from './book-keys.ts'

/** One copy of an entry. */
export type BookLinkMember = {
  bookUuid: string
  bookKey: string | null
  title: string
  serverUuid: string | null
  serverName: string | null
  provider: ServerProvider | null
  serverColor: string | null
  origin: string
  isPrimary: boolean
  hasEbook: boolean
  hasAudiobook: boolean
  hasReadaloud: boolean
  ebookDownloadStatus: DownloadStatus | null
  audiobookDownloadStatus: DownloadStatus | null
  readaloudDownloadStatus: DownloadStatus | null
}
export type BookLinkState = {
  groupUuid: string | null
  primaryBookUuid: string | null
  pinnedPrimaryBookUuid: string | null
  members: BookLinkMember[]
}

const groupOf = (bookUuid: string) =>
  db
    .selectFrom('bookLink')
    .innerJoin('bookGroup', 'bookGroup.uuid', 'bookLink.groupUuid')
    .select(['bookGroup.uuid as groupUuid', 'bookGroup.primaryBookUuid', 'bookGroup.pinnedPrimaryBookUuid'])
    .where('bookLink.bookUuid', '=', bookUuid)
    .executeTakeFirst()

const copiesOf = (bookUuid: string) =>
  db
    .selectFrom('bookEntryMember')
    .innerJoin('book', 'book.uuid', 'bookEntryMember.memberUuid')
    .leftJoin('server', 'server.uuid', 'book.serverUuid')
    .leftJoin('bookLink', 'bookLink.bookUuid', 'book.uuid')
    .leftJoin('ebook', 'ebook.bookUuid', 'book.uuid')
    .leftJoin('audiobook', 'audiobook.bookUuid', 'book.uuid')
    .leftJoin('readaloud', 'readaloud.bookUuid', 'book.uuid')
    .select([
      'book.uuid as bookUuid',
      linkKeySql.as('bookKey'),
      'book.title',
      'book.serverUuid',
      'server.name as serverName',
      'server.provider',
      'server.color as serverColor',
      'bookLink.origin',
      'ebook.downloadStatus as ebookDownloadStatus',
      'audiobook.downloadStatus as audiobookDownloadStatus',
      'readaloud.downloadStatus as readaloudDownloadStatus',
    ])
    .where('bookEntryMember.bookUuid', '=', bookUuid)
    .orderBy('book.createdAt')
    .execute()

/** The copies linked with a book, whether or not linking is on. */
export async function getBookLinkState(bookUuid: string): Promise<BookLinkState> {
  const [group, copies] = await Promise.all([groupOf(bookUuid), copiesOf(bookUuid)])
  const primary = group ? group.primaryBookUuid : bookUuid
  return {
    groupUuid: group?.groupUuid ?? null,
    primaryBookUuid: group?.primaryBookUuid ?? null,
    pinnedPrimaryBookUuid: group?.pinnedPrimaryBookUuid ?? null,
    members: copies
      .toSorted((a, b) => providerRank(a.provider) - providerRank(b.provider))
      .map((copy) => ({
        ...withDecodedTitle(copy),
        origin: copy.origin ?? 'manual',
        isPrimary: copy.bookUuid === primary,
        // A format's row always has a status
        hasEbook: copy.ebookDownloadStatus !== null,
        hasAudiobook: copy.audiobookDownloadStatus !== null,
        hasReadaloud: copy.readaloudDownloadStatus !== null,
      })),
  }
}
