import { uniq, uniqBy } from 'es-toolkit/array'
import { comparableName } from '#app/lib/text/comparable-text.ts'
import { countOf } from '#app/lib/text/format.ts'

export type ServerNewBooks = {
  serverUuid: string
  serverName: string
  /** True if "Any new book" is on or the server is followed, for at least one of the books. */
  serverMatched: boolean
  books: { bookUuid: string; title: string; matchedAuthors: string[]; authorNames: string[] }[]
}
type OnServer = { serverUuid: string; serverName: string }
/** `authors` are the followed authors that the text names. */
type Announcement = { authors: string[] } & (
  | ({ kind: 'single'; bookUuid: string; title: string; bookAuthors: string[] } & OnServer)
  | ({ kind: 'server-summary'; count: number } & OnServer)
  | { kind: 'digest'; total: number; serverCount: number; serverNames: string[] }
)
export type NewBookNotificationPlan = { kind: 'none' } | Announcement

export function planNewBookNotification(allGroups: readonly ServerNewBooks[]): NewBookNotificationPlan {
  const groups = allGroups.filter((group) => group.books.length > 0)
  const books = groups.flatMap((group) => group.books)
  if (!groups[0] || !books[0]) return { kind: 'none' }
  const authors = groups.some((group) => group.serverMatched)
    ? []
    : uniqBy(
        books.flatMap((book) => book.matchedAuthors),
        comparableName,
      )
  if (groups.length > 1) {
    const serverNames = uniq(groups.map((group) => group.serverName))
    return { kind: 'digest', total: books.length, serverCount: groups.length, serverNames, authors }
  }
  const { serverUuid, serverName } = groups[0]
  if (books.length > 1)
    return { kind: 'server-summary', serverUuid, serverName, count: books.length, authors }
  const { bookUuid, title, authorNames: bookAuthors } = books[0]
  return { kind: 'single', serverUuid, serverName, bookUuid, title, bookAuthors, authors }
}

function formatAuthorList([first, second, ...others]: readonly string[]): string {
  if (!first) return ''
  if (second === undefined) return first
  if (!others.length) return `${first} and ${second}`
  return `${first}, ${second} and ${countOf(others.length, 'other')}`
}

export function newBookNotificationCopy(plan: Announcement): { title: string; body: string } {
  const authors = formatAuthorList(plan.authors)
  if (plan.kind === 'single') {
    const byline = authors ? '' : formatAuthorList(plan.bookAuthors)
    return {
      title: authors ? `New book by ${authors}` : 'New book added',
      body: `${plan.title}${byline && ` by ${byline}`} was added to ${plan.serverName}.`,
    }
  }
  const count = plan.kind === 'digest' ? plan.total : plan.count
  const servers = plan.kind === 'digest' ? formatAuthorList(plan.serverNames) : plan.serverName
  return authors
    ? { title: `New books by ${authors}`, body: `${authors} got ${count} new books in ${servers}.` }
    : { title: 'New books added', body: `${count} new books were added to ${servers}.` }
}
