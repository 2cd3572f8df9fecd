import { sql } from 'kysely'
import { db } from '#app/database/handles.ts'
import { decodeJsonObject } from '#app/database/json-columns.ts'
import type { TableRow } from '#app/database/schema.ts'
import { updateRows } from '#app/database/update-rows.ts'
import { valueList } from '#app/database/value-list.ts'
import { textOrNull } from '#app/lib/json/loose-json.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import { readOrbitCache } from '#app/services/bookorbit/state-cache.ts'
import { idOrNull } from '#app/services/bookorbit/validators.ts'
import type {
  HighlightChange,
  NewHighlight,
  QueueHighlight,
  UnplacedHighlight,
} from '#app/services/providers.ts'
import { type BookOrbitAnnotation, parseAnnotation, toLocalColor, toServerColor } from './annotations.ts'
import { findFormerOrbitCopy, findOrbitCopy, type OrbitCopy } from './queries.ts'
import { orbitReadaloudStream } from './readaloud-stream.ts'

/*
 * Stores one row for each annotation on the server, with the uuid of its highlight. The user can change a highlight
 * while a sync waits for the server, so each statement of the sync checks again that the row is unchanged or has no
 * pending edit.
 */

export type OrbitAnnotationEdit = {
  create?: { cfi: string; text: string; color: string; bookFileId: number }
  patch?: { color?: string; note?: string | null }
  deleted?: true
}
export type AnnotationRow = Omit<TableRow<'bookorbitAnnotation'>, 'pending'> & {
  pending: OrbitAnnotationEdit | null
}

const selectRows = () =>
  db
    .selectFrom('bookorbitAnnotation')
    .selectAll()
    .$narrowType<{ pending: OrbitAnnotationEdit | null }>()
    .orderBy('remoteId')
    .orderBy('uuid')
const updateRow = (uuid: string) => db.updateTable('bookorbitAnnotation').where('uuid', '=', uuid)
const hasNoPendingEdit = (uuid: string) =>
  sql<boolean>`exists (select 1 from bookorbit_annotation where uuid = ${uuid} and pending is null)`

export const annotationRows = (bookUuid: string): Promise<AnnotationRow[]> =>
  selectRows().where('bookUuid', '=', bookUuid).execute()

export async function booksWithPendingAnnotations(serverUuid: string): Promise<string[]> {
  const rows = await db
    .selectFrom('bookorbitAnnotation')
    .select('bookUuid')
    .distinct()
    .where('serverUuid', '=', serverUuid)
    .where('pending', 'is not', null)
    .execute()
  return rows.map(({ bookUuid }) => bookUuid)
}

/** An edit that changes nothing: the server has to confirm that it still has the annotation. */
const UNCONFIRMED = '{}'
/**
 * Call it before a new sign-in. A server that was restored from a backup has forgotten the session, and with it the latest
 * annotations, which must not look as if the user had deleted them there.
 */
export async function doubtAnnotations(serverUuid: string): Promise<void> {
  await db
    .updateTable('bookorbitAnnotation')
    .set({ pending: UNCONFIRMED })
    .where('serverUuid', '=', serverUuid)
    .where('remoteId', 'is not', null)
    .where('pending', 'is', null)
    .execute()
}

/** Passes on the unconfirmed annotations that are newer than all that the server has, and confirms the rest. */
export async function settleDoubts(
  bookUuid: string,
  listed: readonly { id: number }[],
  sendAgain: (lost: AnnotationRow[]) => Promise<void>,
): Promise<void> {
  const newest = Math.max(0, ...listed.map(({ id }) => id))
  const unconfirmed = await selectRows()
    .where('bookUuid', '=', bookUuid)
    .where('pending', '=', sql.lit(UNCONFIRMED))
    .execute()
  if (!unconfirmed.length) return
  await sendAgain(unconfirmed.filter(({ remoteId }) => remoteId! > newest))
  await updateRows(db, 'bookorbitAnnotation', { bookUuid, pending: UNCONFIRMED }, { pending: null })
}

/** Returns the server's id of the file in which the highlight was made: the downloaded or the streamed one. */
async function openFileId({ bookUuid, format }: NewHighlight, { serverUuid, remoteId }: OrbitCopy) {
  if (!format) return null
  const downloaded = idOrNull(await readOrbitCache(serverUuid, remoteId, `download-file:${format}`))
  return downloaded ?? (format === 'readaloud' ? orbitReadaloudStream(bookUuid)?.fileId : null)
}

/** Returns null when the book neither is nor was on a BookOrbit server. */
export async function prepareOrbitHighlight(highlight: NewHighlight): Promise<QueueHighlight | null> {
  const { bookUuid, highlightId: uuid, color, locator } = highlight
  const copy = (await findOrbitCopy(bookUuid)) ?? (await findFormerOrbitCopy(bookUuid))
  if (!copy) return null
  const bookFileId = await openFileId(highlight, copy)
  const cfi = textOrNull(locator.locations?.bookorbitCfi)
  const text = locator.text?.highlight?.replace(/\s+/g, ' ')
  const state =
    cfi && text && bookFileId
      ? { pending: JSON.stringify({ create: { cfi, text, color: toServerColor(color), bookFileId } }) }
      : { error: 'This highlight stays on this device because its exact EPUB location is unavailable.' }
  return (transaction) =>
    transaction
      .insertInto('bookorbitAnnotation')
      .values({ uuid, bookUuid, serverUuid: copy.serverUuid, remoteBookId: copy.remoteId, ...state })
      .onConflict((conflict) => conflict.doNothing())
      .execute()
}

const heldColor = (remoteJson: unknown) => textOrNull(decodeJsonObject(remoteJson)?.['color']) ?? undefined

/** Queues a change of a highlight. Returns the book's uuid, or null when the server doesn't know the highlight. */
export const queueOrbitAnnotation = (
  uuid: string,
  { color, note, deleted }: HighlightChange,
): Promise<string | null> =>
  db.transaction().execute(async (transaction) => {
    const row = await transaction
      .selectFrom('bookorbitAnnotation')
      .select(['bookUuid', 'pending', 'version', 'remoteJson'])
      .$narrowType<{ pending: OrbitAnnotationEdit | null }>()
      .where('uuid', '=', uuid)
      .executeTakeFirst()
    if (!row) return null
    const patch = {
      ...row.pending?.patch,
      ...(color && { color: toServerColor(color, heldColor(row.remoteJson)) }),
      ...(note !== undefined && { note }),
    }
    const pending: OrbitAnnotationEdit = { ...row.pending, ...(deleted ? { deleted } : { patch }) }
    await transaction
      .updateTable('bookorbitAnnotation')
      .set({ pending: JSON.stringify(pending), error: null, version: row.version + 1 })
      .where('uuid', '=', uuid)
      .execute()
    return row.bookUuid
  })

export async function recordPushed(
  { uuid, version }: AnnotationRow,
  annotation: BookOrbitAnnotation,
): Promise<void> {
  await updateRow(uuid)
    .set({
      remoteId: annotation.id,
      remoteJson: JSON.stringify(annotation),
      error: null,
      pending: sql`case when version = ${version} then null else pending end`,
    })
    .execute()
}

export async function recordPushFailure({ uuid }: AnnotationRow, error: string): Promise<void> {
  await updateRow(uuid).set({ error }).execute()
}

export async function deletePushedRow({ uuid, version }: AnnotationRow): Promise<void> {
  await db.deleteFrom('bookorbitAnnotation').where('uuid', '=', uuid).where('version', '=', version).execute()
}

/** Stores the server's version, and applies its colour to the highlight if there is one. */
export async function recordPulled(
  uuid: string,
  bookUuid: string,
  serverUuid: string,
  annotation: BookOrbitAnnotation,
): Promise<void> {
  const remoteJson = JSON.stringify(annotation)
  await db.transaction().execute(async (transaction) => {
    await transaction
      .insertInto('bookorbitAnnotation')
      .values({
        uuid,
        bookUuid,
        serverUuid,
        remoteBookId: annotation.bookId,
        remoteId: annotation.id,
        remoteJson,
      })
      .onConflict((conflict) =>
        conflict.column('uuid').doUpdateSet({ remoteJson }).where('pending', 'is', null),
      )
      .execute()
    await transaction
      .updateTable('highlight')
      .set({ color: toLocalColor(annotation.color) })
      .where('uuid', '=', uuid)
      .where(hasNoPendingEdit(uuid))
      .execute()
  })
}

export async function importResolvedOrbitHighlight(
  uuid: string,
  bookUuid: string,
  color: string,
  locator: Locator,
): Promise<void> {
  await sql`insert into highlight (uuid, book_uuid, color, locator)
    select ${uuid}, ${bookUuid}, ${color}, ${JSON.stringify(locator)} where ${hasNoPendingEdit(uuid)}
    on conflict do nothing`.execute(db)
}

/** Deletes the highlight of an annotation that was deleted on the server. */
export const deleteMirroredHighlight = (uuid: string): Promise<void> =>
  db.transaction().execute(async (transaction) => {
    for (const table of ['highlight', 'bookorbitAnnotation'] as const)
      await transaction.deleteFrom(table).where('uuid', '=', uuid).where(hasNoPendingEdit(uuid)).execute()
  })

/** Says how many highlights of these books couldn't be sent as they are here, and why. */
export async function unsentOrbitHighlights(bookUuids: readonly string[]): Promise<string | null> {
  const rows = bookUuids.length
    ? await selectRows()
        .where('bookUuid', 'in', valueList(bookUuids))
        .where('error', 'is not', null)
        .execute()
    : []
  if (!rows[0]) return null
  const differ = rows.length === 1 ? 'highlight differs' : 'highlights differ'
  return `${rows.length} ${differ} on BookOrbit. ${rows[0].error}`
}

/** Returns the server's annotations whose text wasn't found in this copy of the book. */
export async function unplacedOrbitHighlights(bookUuids: readonly string[]): Promise<UnplacedHighlight[]> {
  if (!bookUuids.length) return []
  const rows = await selectRows()
    .where('bookUuid', 'in', valueList(bookUuids))
    .where('remoteJson', 'is not', null)
    .where('pending', 'is', null)
    .where('uuid', 'not in', db.selectFrom('highlight').select('uuid'))
    .execute()
  return rows.flatMap(({ uuid, remoteJson }) => {
    try {
      const { text, note } = parseAnnotation(remoteJson)
      return text ? [{ uuid, text, note }] : []
    } catch {
      return []
    }
  })
}
