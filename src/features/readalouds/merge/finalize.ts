import { maxBy } from 'es-toolkit/array'
import { logger } from '#app/core/logging/logger.ts'
import type { BookRow } from '#app/database/books/book-query.ts'
import { db } from '#app/database/handles.ts'
import { linkBooks, LinkVetoedError } from '#app/database/links/link-groups.ts'
import { getPositionsForBooks, upsertBookPosition } from '#app/database/positions/positions.ts'
import { readRow } from '#app/database/read-row.ts'
import {
  getListMembershipsForBooks,
  type ListMembership,
  replaceBookOnList,
} from '#app/database/shelves/reading-lists.ts'
import { getStatuses, upsertBookStatus } from '#app/database/shelves/statuses.ts'
import { adoptBookCovers, moveBookFormatFiles } from '#app/database/storage/book-files.ts'
import { adoptDownloadedFormat } from '#app/database/storage/download-rows.ts'
import { getKeptBooks } from '#app/database/storage/kept-books.ts'
import { valueList } from '#app/database/value-list.ts'
import { narrationOf } from '#app/features/narration/queries.ts'
import { UPLOAD_FORMATS, type UploadFormat } from '#app/features/readalouds/create-plan.ts'
import { isSerialBook } from '#app/features/serials/progress.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { buildMergedPosition } from './payload.ts'

export type MergeReport = {
  migratedProgress: boolean
  migratedStatus: boolean
  movedFormats: UploadFormat[]
  listMemberships: ListMembership[]
  linkedSources: boolean
}

const warnOf =
  (failure: string) =>
  (error: unknown): false => {
    logger.warn(`Merge finalize: ${failure}: ${syncErrorMessage(error)}`)
    return false
  }

async function migrateProgress(books: readonly BookRow[], mergedUuid: string): Promise<boolean> {
  const positions = await getPositionsForBooks(books.map(({ uuid }) => uuid))
  const placesOf = (book: BookRow | undefined) =>
    positions.flatMap(({ bookUuid, locator, timestamp }) =>
      bookUuid === book?.uuid && locator ? [{ locator, timestamp }] : [],
    )
  const ebook = maxBy(
    books.filter((book) => book.ebook ?? book.readaloud).flatMap(placesOf),
    ({ timestamp }) => timestamp,
  )
  const audioCopy = books.find((book) => book.audiobook)
  // Lists of books don't contain the manifests
  const audiobook = audioCopy && (await readRow('audiobook', { bookUuid: audioCopy.uuid }, 'manifest'))
  const place = buildMergedPosition({
    ebook,
    audio: placesOf(audioCopy)[0],
    audioReadingOrder: audiobook?.manifest?.readingOrder,
  })
  if (place) await upsertBookPosition(mergedUuid, JSON.stringify(place.locator), place.timestamp)
  return place !== null
}

async function migrateStatus(books: readonly BookRow[], mergedUuid: string): Promise<boolean> {
  const name = ['Reading', 'Completed'].find((each) => books.some(({ status }) => status?.name === each))
  const status = (await getStatuses()).find((each) => each.name === name)
  if (status) await upsertBookStatus(mergedUuid, status.uuid)
  return !!status
}

/**
 * Files stay where they are being recorded, transcribed or uploaded. A text stays with its generated audio, and that of a
 * serial where it gets further chapters.
 */
async function formatsNeededHere({ uuid }: BookRow): Promise<readonly UploadFormat[]> {
  if ((await getKeptBooks('swap', [])).get(uuid) === 'atWork') return UPLOAD_FORMATS
  return (await narrationOf(uuid)).readaloudGenerated || (await isSerialBook(uuid)) ? ['ebook'] : []
}

async function moveDownload(from: string, to: string, format: UploadFormat): Promise<boolean> {
  if (!(await moveBookFormatFiles(from, to, format))) return false
  let adopted = false
  try {
    adopted = await adoptDownloadedFormat(from, to, format)
  } finally {
    // The files must be where the rows say
    if (!adopted) await moveBookFormatFiles(to, from, format)
  }
  return adopted
}

async function linkSources(bookUuids: readonly string[]): Promise<boolean> {
  // Copies on the same server have become part of the merged book
  const books = await db.selectFrom('book').select('uuid').where('uuid', 'in', valueList(bookUuids)).execute()
  if (books.length < 2) return false
  const left = new Set(books.map(({ uuid }) => uuid))
  try {
    await linkBooks(
      bookUuids.filter((uuid) => left.has(uuid)),
      { origin: 'derived', reason: 'Created from these books', confidence: 1 },
    )
    return true
  } catch (error) {
    if (!(error instanceof LinkVetoedError)) throw error
    logger.info('[merge] sources were previously unlinked by the user; not relinking')
    return false
  }
}

/**
 * Moves the position, the status, the downloads and the covers to the merged book. A failed step doesn't stop the
 * others.
 */
export async function finalizeMerge(
  sourceBooks: readonly BookRow[],
  mergedUuid: string,
): Promise<MergeReport> {
  const uuids = sourceBooks.map(({ uuid }) => uuid)
  const migratedProgress = await migrateProgress(sourceBooks, mergedUuid).catch(
    warnOf('progress migration failed'),
  )
  const movedFormats: UploadFormat[] = []
  // Moving a book's files onto themselves would delete them
  for (const book of sourceBooks.filter(({ uuid }) => uuid !== mergedUuid)) {
    const needed = await formatsNeededHere(book)
    for (const format of UPLOAD_FORMATS) {
      if (book[format]?.downloadStatus !== 'DOWNLOADED' || needed.includes(format)) continue
      if (
        await moveDownload(book.uuid, mergedUuid, format).catch(
          warnOf(`${format} move failed for ${book.uuid}`),
        )
      )
        movedFormats.push(format)
    }
    await adoptBookCovers(book.uuid, mergedUuid)
  }
  const listMemberships =
    (await getListMembershipsForBooks(uuids).catch(warnOf('list membership lookup failed'))) || []
  const linkedSources = await linkSources([...uuids, mergedUuid]).catch(warnOf('linking sources failed'))
  // After linking, which sets the most advanced status on all copies
  const migratedStatus = await migrateStatus(sourceBooks, mergedUuid).catch(warnOf('status copy failed'))
  return { migratedProgress, migratedStatus, movedFormats, listMemberships, linkedSources }
}

export async function swapListMemberships(
  memberships: readonly ListMembership[],
  mergedUuid: string,
): Promise<void> {
  for (const { bookUuid, listUuid } of memberships) await replaceBookOnList(listUuid, bookUuid, mergedUuid)
}
