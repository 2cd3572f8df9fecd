import type { Kysely } from 'kysely'
import { db } from '#app/database/handles.ts'
import { insertRows } from '#app/database/insert-rows.ts'
import type { Database, ServerProvider, TableRow } from '#app/database/schema.ts'
import { PROVIDER_FACTS, PROVIDERS } from '#app/database/servers/provider-facts.ts'
import { valueList } from '#app/database/value-list.ts'
import { randomUUID } from '#app/platform/random.ts'

export type Credit = {
  bookUuid: string
  name: string
  /** "aut" for an author, "nrt" for a narrator. */
  role: string
  /** The uuid for a new person. */
  uuid?: string
  fileAs?: string | null
}
const linkOf = (bookUuid: string, creatorUuid: string) => `${bookUuid} ${creatorUuid}`

/**
 * Links people with books. A name is one person, whatever the source, with one page, picture and biography. A book can
 * be linked only once with each row, so an author who is also its narrator has two rows with the same name.
 */
export async function linkCreators(handle: Kysely<Database>, given: readonly Credit[]): Promise<void> {
  if (!given.length) return
  // A server on a Mac can write é in two characters
  const credits = given.map((credit) => ({ ...credit, name: credit.name.normalize() }))
  const people = new Map<string, string[]>(credits.map(({ name }) => [name, []]))
  const known = await handle
    .selectFrom('creator')
    .select(['uuid', 'name'])
    .where('name', 'in', valueList([...people.keys()]))
    .execute()
  for (const { uuid, name } of known) people.get(name)!.push(uuid)
  const links = await handle
    .selectFrom('bookToCreator')
    .select(['bookUuid', 'creatorUuid'])
    .where('bookUuid', 'in', valueList([...new Set(credits.map(({ bookUuid }) => bookUuid))]))
    .execute()
  const linked = new Set(links.map(({ bookUuid, creatorUuid }) => linkOf(bookUuid, creatorUuid)))

  const newPeople: { uuid: string; name: string; fileAs: string }[] = []
  const newLinks = credits.map(({ bookUuid, name, role, uuid, fileAs }) => {
    const namesakes = people.get(name)!
    let creatorUuid = namesakes.find((one) => !linked.has(linkOf(bookUuid, one)))
    if (!creatorUuid) {
      creatorUuid = uuid ?? randomUUID()
      namesakes.push(creatorUuid)
      newPeople.push({ uuid: creatorUuid, name, fileAs: fileAs ?? name })
    }
    linked.add(linkOf(bookUuid, creatorUuid))
    return { uuid: randomUUID(), bookUuid, creatorUuid, role }
  })
  await insertRows(handle, 'creator', newPeople)
  await insertRows(handle, 'bookToCreator', newLinks)
}

/** Replaces all people with this role. */
export async function setCreators(
  handle: Kysely<Database>,
  bookUuid: string,
  names: readonly string[],
  role: string,
): Promise<void> {
  await handle.deleteFrom('bookToCreator').where('bookUuid', '=', bookUuid).where('role', '=', role).execute()
  const distinct = new Set(names.map((name) => name.trim()).filter(Boolean))
  await linkCreators(
    handle,
    [...distinct].map((name) => ({ bookUuid, name, role })),
  )
}

/** Fails when there is none. */
export const getCreator = (uuid: string): Promise<TableRow<'creator'>> =>
  db.selectFrom('creator').selectAll().where('uuid', '=', uuid).executeTakeFirstOrThrow()

export type AuthorInfo = { imageUrl: string | null; bio: string | null }

/** Null clears a value. Missing values are kept. */
export async function updateCreatorInfo(
  creatorUuid: string,
  { imageUrl, bio }: Partial<AuthorInfo>,
): Promise<void> {
  if (imageUrl === undefined && bio === undefined) return
  await db.updateTable('creator').set({ imageUrl, bio }).where('uuid', '=', creatorUuid).execute()
}

/** The stored information about a person of the same name. */
export async function findCachedAuthorInfo(creatorUuid: string, name: string): Promise<AuthorInfo | null> {
  const found = await db
    .selectFrom('creator')
    .select(['imageUrl', 'bio'])
    .where('uuid', '<>', creatorUuid)
    .where((is) => is(is.fn<string>('lower', ['name']), '=', is.fn<string>('lower', [is.val(name.trim())])))
    .where((is) => is.or([is('imageUrl', '<>', ''), is('bio', '<>', '')]))
    .orderBy((is) => is.and([is('imageUrl', 'is not', null), is('bio', 'is not', null)]), 'desc')
    .limit(1)
    .executeTakeFirst()
  return found ? { imageUrl: found.imageUrl || null, bio: found.bio || null } : null
}

export type CreatorServerContext = {
  serverUuid: string
  provider: ServerProvider
  /** The server's id of one of the creator's books there. */
  serverBookKey: string | null
}
const authorInfoOrder = (provider: ServerProvider) => PROVIDER_FACTS[provider].authorInfoOrder ?? 0
const asked = PROVIDERS.filter(authorInfoOrder).toSorted((a, b) => authorInfoOrder(a) - authorInfoOrder(b))

/** The servers that can be asked about an author, in the order in which to ask. */
export async function listCreatorServerContexts(creatorUuid: string): Promise<CreatorServerContext[]> {
  const books = await db
    .selectFrom('bookToCreator')
    .innerJoin('book', 'book.uuid', 'bookToCreator.bookUuid')
    .innerJoin('server', 'server.uuid', 'book.serverUuid')
    .select(['server.uuid as serverUuid', 'server.provider', 'book.serverBookUuid', 'book.opdsEntryId'])
    .where('bookToCreator.creatorUuid', '=', creatorUuid)
    .where('bookToCreator.role', '=', 'aut')
    .where('server.provider', 'in', asked)
    .orderBy('book.serverBookUuid', 'desc')
    .execute()
  const contexts = new Map<string, CreatorServerContext>()
  for (const { serverUuid, provider, serverBookUuid, opdsEntryId } of books)
    if (!contexts.has(serverUuid))
      contexts.set(serverUuid, { serverUuid, provider, serverBookKey: serverBookUuid ?? opdsEntryId })
  return [...contexts.values()].toSorted((a, b) => asked.indexOf(a.provider) - asked.indexOf(b.provider))
}
