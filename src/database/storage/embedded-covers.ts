import { type Kysely, sql } from 'kysely'
import { logger } from '#app/core/logging/logger.ts'
import { BOOK_FORMATS } from '#app/database/book-formats.ts'
import type { EntrySource } from '#app/database/entries/entry-books.ts'
import { db } from '#app/database/handles.ts'
import { readRow } from '#app/database/read-row.ts'
import type { BookFormat, Database } from '#app/database/schema.ts'
import { valueList } from '#app/database/value-list.ts'
import { dataDirectory } from '#app/platform/storage/folders.ts'

/* A downloaded book brings its cover among its files, and then shows it without the network. */

const namesAnotherPlace = /^\/|^[a-z][a-z\d+.-]*:|[\\?#]|\p{Cc}/iu
/** Also when the dots are encoded more than once: whoever opens the file may decode them. */
const climbs = /(^|\/)(\.|%(25)*2e){2}(\/|$)/i
function isInnerPath(path: string): boolean {
  try {
    const plain = decodeURIComponent(path)
    return !namesAnotherPlace.test(plain) && !climbs.test(plain)
  } catch {
    return false
  }
}

/** The path of the cover in a book, relative to the data folder. Null when that would be outside of the book. */
export function embeddedBookCoverPath(
  storageDir: string | null,
  href: string | null,
  dataFolder: string | null,
  format: BookFormat = 'ebook',
): string | null {
  if (!storageDir || !href || !dataFolder?.startsWith('file:')) return null
  if (!isInnerPath(storageDir) || !isInnerPath(href)) return null
  const data = new URL(dataFolder).href
  const book = new URL(`${storageDir}/extracted/${format}/`, data).href
  const cover = new URL(href, book).href
  return book.startsWith(data) && cover.startsWith(book) ? cover.slice(data.length) : null
}

/** A readaloud is a text as well, and shows the ebook's cover. */
const columnOf = (format: BookFormat) =>
  format === 'audiobook' ? 'audiobookCoverLocalPath' : 'ebookCoverLocalPath'

type FoundCover = { uuid: string; storageDir: string | null; href: string | null }
/** Stores the covers of books that still have none and weren't moved. Returns whether there were any. */
async function keepCovers(format: BookFormat, found: readonly FoundCover[], onlyDownloaded = false) {
  const covers = found
    .map(({ uuid, storageDir, href }) => ({
      uuid,
      storageDir,
      path: embeddedBookCoverPath(storageDir, href, dataDirectory, format),
    }))
    .filter(({ path }) => path !== null)
  if (!covers.length) return false
  const column = sql.ref(columnOf(format))
  const { numAffectedRows } = await sql`update book set ${column} = cover.value ->> 'path'
    from json_each(${JSON.stringify(covers)}) cover
    where uuid = cover.value ->> 'uuid' and storage_dir = cover.value ->> 'storageDir' and ifnull(${column}, '') = ''
      ${onlyDownloaded ? sql`and uuid in (select book_uuid from ${sql.table(format)} where download_status = 'DOWNLOADED')` : sql``}`.execute(
    db,
  )
  return numAffectedRows! > 0n
}

/** Call this when a format's files go, so that the book can show the cover of another one. */
export async function forgetEmbeddedCovers(
  handle: Kysely<Database>,
  bookUuid: string,
  format?: BookFormat,
): Promise<void> {
  for (const column of ['ebookCoverLocalPath', 'audiobookCoverLocalPath'] as const)
    await handle
      .updateTable('book')
      .set({ [column]: null })
      .where('uuid', '=', bookUuid)
      .where(column, 'like', `%/extracted/${format ?? '%'}/%`)
      .execute()
}

type ManifestWithFiles = { resources?: readonly { href: string; rel?: string | readonly string[] }[] }

/** Call this once a book's files are there. A cover that the book has already stays. */
export async function persistEmbeddedBookCover(
  bookUuid: string,
  format: BookFormat,
  manifest: ManifestWithFiles,
): Promise<void> {
  const cover = manifest.resources?.find(({ rel }) => rel?.includes('cover'))
  if (!cover) return
  const book = await readRow('book', { uuid: bookUuid }, 'uuid', 'storageDir')
  if (book) await keepCovers(format, [{ ...book, href: cover.href }])
}

/** Downloaded books whose own cover is not known yet. */
const coverless = (format: BookFormat, bookUuids: readonly string[]) => sql`
  book join ${sql.table(format)} download on download.book_uuid = book.uuid
  where book.uuid in ${valueList(bookUuids)} and download_status = 'DOWNLOADED' and ifnull(${sql.ref(columnOf(format))}, '') = ''`

async function coversInManifests(format: BookFormat, bookUuids: readonly string[]): Promise<FoundCover[]> {
  const manifest = sql.ref(format === 'readaloud' ? 'epubManifest' : 'manifest')
  const { rows } = await sql<FoundCover>`
    select book.uuid, storage_dir, (
      select file.value ->> 'href'
      from json_each(iif(json_valid(${manifest}), ${manifest}, '{}'), '$.resources') file
      where file.type = 'object' and 'cover' in (select value from json_each(file.value, '$.rel'))
      order by file.id limit 1
    ) as href
    from ${coverless(format, bookUuids)}`.execute(db)
  return rows
}

/** Whether a copy that has been read is worth `repairEmbeddedBookCovers`: it has a download without a cover. */
export const mayLackEmbeddedCover = (copy: EntrySource): boolean =>
  BOOK_FORMATS.some((format) => copy[`${format}DownloadStatus`] === 'DOWNLOADED' && !copy[columnOf(format)])

/** Books without a cover in their files: not searched again in this run. */
const lookedThrough = new Set<string>()
const BOOKS_AT_ONCE = 16

/** For books that were downloaded by earlier versions. Returns whether any book got a cover. */
export async function repairEmbeddedBookCovers(bookUuids: readonly string[]): Promise<boolean> {
  let repaired = false
  try {
    // One query for all formats, because it rarely finds any
    const { rows } = await sql<{ uuid: string; format: BookFormat }>`${sql.join(
      BOOK_FORMATS.map(
        (format) => sql`select book.uuid, ${format} as format from ${coverless(format, bookUuids)}`,
      ),
      sql` union all `,
    )}`.execute(db)
    for (const format of BOOK_FORMATS) {
      const keyOf = (uuid: string) => `${format} ${uuid}`
      const uuids = rows
        .filter((row) => row.format === format && !lookedThrough.has(keyOf(row.uuid)))
        .map(({ uuid }) => uuid)
      for (let at = 0; at < uuids.length; at += BOOKS_AT_ONCE) {
        const batch = uuids.slice(at, at + BOOKS_AT_ONCE)
        const covers = await coversInManifests(format, batch)
        for (const uuid of batch) lookedThrough.add(keyOf(uuid))
        if (await keepCovers(format, covers, true)) repaired = true
        await new Promise((resolve) => setTimeout(resolve))
      }
    }
  } catch (error) {
    logger.warn(`[covers] embedded cover repair unavailable: ${String(error)}`)
  }
  return repaired
}
