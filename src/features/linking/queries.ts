import { hasFormatRow } from '#app/database/book-formats.ts'
import { withDecodedTitle } from '#app/database/books/book-query.ts'
import { db } from '#app/database/handles.ts'
import { linkKeySql } from '#app/database/links/book-keys.ts'
import { vetoPairKey } from '#app/database/links/link-plans.ts'
import { valueList } from '#app/database/value-list.ts'

export type LinkedGroupSummary = Awaited<ReturnType<typeof listLinkedGroups>>[number]

/** Returns the groups of two or more books that are in the library, by title. */
export async function listLinkedGroups() {
  const rows = await db
    .selectFrom('bookLink')
    .innerJoin('bookGroup', 'bookGroup.uuid', 'bookLink.groupUuid')
    .innerJoin('book', 'book.uuid', 'bookLink.bookUuid')
    .leftJoin('server', 'server.uuid', 'book.serverUuid')
    .select([
      'bookLink.groupUuid',
      'bookGroup.primaryBookUuid',
      'book.uuid as bookUuid',
      'book.title',
      'book.serverUuid',
      'server.name as serverName',
      'server.provider',
      'server.color as serverColor',
      hasFormatRow('ebook').as('hasEbook'),
      hasFormatRow('audiobook').as('hasAudiobook'),
      hasFormatRow('readaloud').as('hasReadaloud'),
    ])
    .execute()
  return [...Map.groupBy(rows, ({ groupUuid }) => groupUuid)]
    .filter(([, copies]) => copies.length > 1)
    .map(([groupUuid, copies]) => {
      const members = copies.map((copy) => ({
        ...withDecodedTitle(copy),
        hasEbook: !!copy.hasEbook,
        hasAudiobook: !!copy.hasAudiobook,
        hasReadaloud: !!copy.hasReadaloud,
        isPrimary: copy.bookUuid === copy.primaryBookUuid,
      }))
      const { title, primaryBookUuid } = members.find(({ isPrimary }) => isPrimary) ?? members[0]!
      return { groupUuid, primaryBookUuid, title, members }
    })
    .toSorted((a, b) => a.title.localeCompare(b.title))
}

export type IgnoredPair = Awaited<ReturnType<typeof listIgnoredPairs>>[number]

/** Returns the newest first. `a` and `b` are null when no book has the key any more. */
export async function listIgnoredPairs() {
  const vetoes = await db
    .selectFrom('bookLinkVeto')
    .select(['bookKeyA', 'bookKeyB', 'reason', 'createdAt'])
    .orderBy('createdAt', 'desc')
    .execute()
  if (!vetoes.length) return []
  const books = await db
    .selectFrom('book')
    .leftJoin('server', 'server.uuid', 'book.serverUuid')
    .select([
      linkKeySql.as('bookKey'),
      'book.serverUuid',
      'book.title',
      'server.name as serverName',
      'server.provider',
    ])
    .where(linkKeySql, 'in', valueList(vetoes.flatMap(({ bookKeyA, bookKeyB }) => [bookKeyA, bookKeyB])))
    .execute()
  const holders = Map.groupBy(books.map(withDecodedTitle), ({ bookKey }) => bookKey)
  /** Two servers can number their books. Books of one server are hardly ever linked, so the pair is of two. */
  function pairOf({ bookKeyA, bookKeyB }: (typeof vetoes)[number]) {
    const [first, second] = [holders.get(bookKeyA) ?? [], holders.get(bookKeyB) ?? []]
    const pairs = first.flatMap((a) => second.map((b) => ({ a, b })))
    return (
      pairs.find(({ a, b }) => a.serverUuid !== b.serverUuid) ?? {
        a: first[0] ?? null,
        b: second[0] ?? null,
      }
    )
  }
  return vetoes.map((veto) => ({
    ...veto,
    pairKey: vetoPairKey(veto.bookKeyA, veto.bookKeyB),
    ...pairOf(veto),
  }))
}
