import { type Kysely, sql } from 'kysely'
import { readRow } from '#app/database/read-row.ts'
import type { Database } from '#app/database/schema.ts'
import { listServerConnections } from './connections.ts'

/* Catalogs name their files and pictures by whole addresses, which are stored with the books. */

const ADDRESS_COLUMNS = [
  ['book', 'ebook_cover_url', 'server_uuid'],
  ['book', 'audiobook_cover_url', 'server_uuid'],
  ['ebook', 'source_url', 'book_uuid'],
  ['audiobook', 'source_url', 'book_uuid'],
] as const

/** The beginning of the server's addresses, before and after the move. A common "/opds" at the end isn't part of it. */
export function movedPrefix(from: string, to: string): { before: string; after: string } | undefined {
  const [old, next] = [URL.parse(from), URL.parse(to)]
  if (!old || !next) return undefined
  const [oldPath, newPath] = [old, next].map(({ pathname }) => pathname.split('/').filter(Boolean))
  while (oldPath!.length && oldPath!.at(-1) === newPath!.at(-1)) {
    oldPath!.pop()
    newPath!.pop()
  }
  const [before, after] = [
    [old.origin, ...oldPath!, ''].join('/'),
    [next.origin, ...newPath!, ''].join('/'),
  ] as const
  // The address may now name another page of the same catalog, whose files stay where they are
  const isWithin = oldPath!.length > 0 && after.startsWith(before)
  return isWithin || before === after ? undefined : { before, after }
}

/** By server, the addresses that it has had in this run. Pages that are still open name things by them. */
const formerAddresses = new Map<string, Set<string>>()

/** Returns an address that a page of the catalog has named, as it is where the server is now. */
export async function atPresentAddress(url: string, serverUuid: string): Promise<string> {
  const server = await readRow('server', { uuid: serverUuid }, 'baseUrl')
  const others = (await listServerConnections(serverUuid)).map((connection) => connection.url)
  for (const address of [...others, ...(formerAddresses.get(serverUuid) ?? [])]) {
    const moved = server && movedPrefix(address, server.baseUrl)
    if (moved && url.startsWith(moved.before)) return moved.after + url.slice(moved.before.length)
  }
  return url
}

/** Authors belong to no server, so only the address of a picture tells which server has it. */
export async function moveAuthorPictures(handle: Kysely<Database>, from: string, to: string): Promise<void> {
  const [before, after] = [from, to].map((url) => `${url.replace(/\/+$/, '')}/`) as [string, string]
  await sql`update creator set image_url = ${after} || substr(image_url, ${before.length + 1})
    where substr(image_url, 1, ${before.length}) = ${before}`.execute(handle)
}

/** Lets downloads and pictures follow a server to its new address, in the transaction that stores it. */
export async function moveAddresses(
  handle: Kysely<Database>,
  serverUuid: string,
  baseUrl: string,
): Promise<void> {
  const server = await handle
    .selectFrom('server')
    .select('baseUrl')
    .where('uuid', '=', serverUuid)
    .executeTakeFirst()
  const moved = server && movedPrefix(server.baseUrl, baseUrl)
  if (!moved) return
  formerAddresses.set(serverUuid, new Set([...(formerAddresses.get(serverUuid) ?? []), server.baseUrl]))
  const { before, after } = moved
  for (const [table, name, owner] of ADDRESS_COLUMNS) {
    const column = sql.ref(name)
    const isOwn =
      owner === 'server_uuid'
        ? sql`server_uuid = ${serverUuid}`
        : sql`book_uuid in (select uuid from book where server_uuid = ${serverUuid})`
    await sql`update ${sql.table(table)} set ${column} = ${after} || substr(${column}, ${before.length + 1})
      where ${isOwn} and substr(${column}, 1, ${before.length}) = ${before}`.execute(handle)
  }
  await moveAuthorPictures(handle, server.baseUrl, baseUrl)
  // An interrupted crawl continues there
  await sql`update opds_library_index set root_url = ${baseUrl}, next_url = replace(next_url, ${before}, ${after})
    where server_uuid = ${serverUuid}`.execute(handle)
}
