import type { Kysely } from 'kysely'
import { db } from '#app/database/handles.ts'
import { insertRows, orSkip } from '#app/database/insert-rows.ts'
import type { Database, TableRow } from '#app/database/schema.ts'
import { valueList } from '#app/database/value-list.ts'
import { randomUUID } from '#app/platform/random.ts'

/** `uuid` is for a series or a tag that isn't there yet. */
export type NamedLink = { bookUuid: string; name: string; uuid?: string }
export type SeriesLink = NamedLink & { position?: number | null }

/**
 * Finds or creates series or tags for books of this device. They are never those of a server, which may rename or
 * delete them. Returns uuids by name.
 */
async function ownRows(
  handle: Kysely<Database>,
  table: 'series' | 'tag',
  links: readonly NamedLink[],
): Promise<Map<string, string>> {
  const known = await handle
    .selectFrom(table as 'tag')
    .select(['name', 'uuid'])
    .where('serverUuid', 'is', null)
    .where('name', 'in', valueList([...new Set(links.map(({ name }) => name))]))
    .execute()
  const uuids = new Map(known.map(({ name, uuid }) => [name, uuid]))
  const missing = new Map<string, { uuid: string; name: string }>()
  for (const { name, uuid = randomUUID() } of links)
    if (!uuids.has(name)) {
      uuids.set(name, uuid)
      missing.set(name, { uuid, name })
    }
  await insertRows(handle, table, [...missing.values()])
  return uuids
}

/** Of each book the first one is featured. */
export async function linkSeries(handle: Kysely<Database>, links: readonly SeriesLink[]): Promise<void> {
  if (!links.length) return
  const series = await ownRows(handle, 'series', links)
  const begun = new Set<string>()
  const rows = links.map(({ bookUuid, name, position = null }) => {
    const featured = begun.has(bookUuid) ? ('false' as const) : ('true' as const)
    begun.add(bookUuid)
    return { uuid: randomUUID(), bookUuid, seriesUuid: series.get(name)!, position, featured }
  })
  await insertRows(handle, 'bookToSeries', rows, orSkip)
}
export async function linkTags(handle: Kysely<Database>, links: readonly NamedLink[]): Promise<void> {
  if (!links.length) return
  const tags = await ownRows(handle, 'tag', links)
  const rows = links.map(({ bookUuid, name }) => ({
    uuid: randomUUID(),
    bookUuid,
    tagUuid: tags.get(name)!,
  }))
  await insertRows(handle, 'bookToTag', rows, orSkip)
}

/** Replaces all series of the book. */
export async function setSeries(
  handle: Kysely<Database>,
  bookUuid: string,
  series: readonly { name: string; position: number | null }[],
): Promise<void> {
  await handle.deleteFrom('bookToSeries').where('bookUuid', '=', bookUuid).execute()
  await linkSeries(
    handle,
    series.map((one) => ({ ...one, bookUuid })),
  )
}
/** Replaces all tags of the book. */
export async function setTags(
  handle: Kysely<Database>,
  bookUuid: string,
  names: readonly string[],
): Promise<void> {
  await handle.deleteFrom('bookToTag').where('bookUuid', '=', bookUuid).execute()
  await linkTags(
    handle,
    names.map((name) => ({ bookUuid, name })),
  )
}

/** Fail when there is none. */
export const getSeries = (uuid: string): Promise<TableRow<'series'>> =>
  db.selectFrom('series').selectAll().where('uuid', '=', uuid).executeTakeFirstOrThrow()
export const getTag = (uuid: string): Promise<TableRow<'tag'>> =>
  db.selectFrom('tag').selectAll().where('uuid', '=', uuid).executeTakeFirstOrThrow()
