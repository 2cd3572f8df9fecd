import type { BookFormat, DownloadStatus } from '#app/database/schema.ts'
import type { KeepReason } from '#app/database/storage/kept-books.ts'

export type CleanupFormatRow = {
  uuid: string
  bookUuid: string
  format: BookFormat
  downloadStatus: DownloadStatus
  /** Its size on the disk when its download ended. Null if unknown. */
  downloadedBytes: number | null
  /** Absent when it was not measured. */
  onDiskBytes?: number
  endsEarly?: boolean
}
type CleanupBook = { uuid: string; serverUuid: string | null; removedFromServerAt: unknown }
export type CleanupPlan = {
  demote: { bookUuid: string; format: BookFormat; reason: 'missing' | 'short' | 'incomplete' }[]
  deleteBooks: string[]
  carryPositions: { fromBookUuid: string; toBookUuid: string }[]
  /** Books that were removed from their server but stay, because no other copy can take over their position. */
  retainedPositions: string[]
  orphans: { table: string; uuid: string }[]
}

function demotionFor(
  { downloadStatus, onDiskBytes, downloadedBytes, endsEarly }: CleanupFormatRow,
  isKept: boolean,
) {
  if (downloadStatus !== 'DOWNLOADED' || onDiskBytes === undefined) return null
  if (onDiskBytes <= 0) return 'missing'
  if (isKept) return null
  if (downloadedBytes && onDiskBytes < downloadedBytes) return 'short'
  return endsEarly ? 'incomplete' : null
}

const isGone = ({ serverUuid, removedFromServerAt }: CleanupBook, serverUuids: readonly string[]) =>
  removedFromServerAt !== null || (serverUuid !== null && !serverUuids.includes(serverUuid))

export type CleanupFacts = {
  books: readonly CleanupBook[]
  serverUuids: readonly string[]
  formats: readonly CleanupFormatRow[]
  /** The linked copies of each removed book. */
  entries: ReadonlyMap<string, readonly string[]>
  positionedBookUuids: readonly string[]
  /** Books whose files must stay, even if damaged. */
  kept: ReadonlyMap<string, KeepReason>
  /** Books whose files no server can provide again. */
  onlyCopyUuids: readonly string[]
  /** Rows whose book no longer exists. */
  relations: CleanupPlan['orphans']
}

export function planLibraryCleanup(facts: CleanupFacts): CleanupPlan {
  const { books, serverUuids, formats, entries, relations, kept } = facts
  const plan: CleanupPlan = {
    demote: [],
    deleteBooks: [],
    carryPositions: [],
    retainedPositions: [],
    orphans: [...relations],
  }
  const known = new Map(books.map((book) => [book.uuid, book]))
  const formatsOf = Map.groupBy(formats, ({ bookUuid }) => bookUuid)
  const gone = new Set(books.filter((book) => isGone(book, serverUuids)).map(({ uuid }) => uuid))
  const onlyCopies = new Set(facts.onlyCopyUuids)
  const isOnServer = (uuid: string, format: BookFormat) =>
    Boolean(known.get(uuid)?.serverUuid) &&
    !gone.has(uuid) &&
    Boolean(formatsOf.get(uuid)?.some((row) => row.format === format))
  /** These files are kept even if damaged. */
  const isKept = ({ bookUuid, format }: CleanupFormatRow) =>
    kept.has(bookUuid) ||
    (onlyCopies.has(bookUuid) && !entries.get(bookUuid)?.some((copy) => isOnServer(copy, format)))

  const sound = new Set<string>()
  for (const row of formats) {
    const reason = demotionFor(row, isKept(row))
    if (reason) plan.demote.push({ bookUuid: row.bookUuid, format: row.format, reason })
    else if (row.downloadStatus === 'DOWNLOADED') sound.add(row.bookUuid)
  }

  const sharedFormats = (a: string, b: string) =>
    formatsOf.get(a)?.filter(({ format }) => formatsOf.get(b)?.some((row) => row.format === format)).length ??
    0
  const positioned = new Set(facts.positionedBookUuids)
  for (const uuid of gone) {
    if (sound.has(uuid) || kept.get(uuid) === 'inUse') continue
    if (positioned.has(uuid)) {
      const [toBookUuid] = (entries.get(uuid) ?? [])
        .filter(
          (copy) => known.has(copy) && !gone.has(copy) && !positioned.has(copy) && sharedFormats(uuid, copy),
        )
        .toSorted((a, b) => sharedFormats(uuid, b) - sharedFormats(uuid, a) || a.localeCompare(b))
      if (!toBookUuid) {
        plan.retainedPositions.push(uuid)
        continue
      }
      positioned.add(toBookUuid)
      plan.carryPositions.push({ fromBookUuid: uuid, toBookUuid })
    }
    plan.deleteBooks.push(uuid)
  }
  return plan
}

export const isCleanupPlanEmpty = ({ demote, deleteBooks, orphans }: CleanupPlan): boolean =>
  !demote.length && !deleteBooks.length && !orphans.length

export const summarizePlan = (plan: CleanupPlan) => ({
  demoted: plan.demote.length,
  incomplete: plan.demote.filter(({ reason }) => reason === 'incomplete').length,
  deletedBooks: plan.deleteBooks.length,
  carriedPositions: plan.carryPositions.length,
  droppedPositions: 0,
  retainedPositions: plan.retainedPositions.length,
  removedOrphans: plan.orphans.length,
})
export type CleanupSummary = ReturnType<typeof summarizePlan>

export function describeCleanupSummary(summary: CleanupSummary): string {
  const parts: [count: number, one: string, many: string, what: string][] = [
    [
      summary.demoted - summary.incomplete,
      'copy',
      'copies',
      'with a missing or short file marked not downloaded',
    ],
    [summary.incomplete, 'copy', 'copies', 'whose audio is incomplete at its source marked not downloaded'],
    [summary.deletedBooks, 'book', 'books', 'gone from its server removed'],
    [summary.carriedPositions, 'position', 'positions', 'moved to another copy'],
    [summary.retainedPositions, 'removed copy', 'removed copies', 'kept to preserve saved positions'],
    [summary.removedOrphans, 'leftover row', 'leftover rows', 'removed'],
  ]
  const said = parts
    .filter(([count]) => count > 0)
    .map(([count, one, many, what]) => `${count} ${count === 1 ? one : many} ${what}`)
  return said.length ? `${said.join(', ')}.` : 'Nothing to clean up.'
}

export const summaryLogLine = (summary: CleanupSummary): string =>
  `[library-cleanup] demoted ${summary.demoted} (${summary.incomplete} incomplete), deleted ${summary.deletedBooks} books, ` +
  `carried ${summary.carriedPositions} positions, retained ${summary.retainedPositions} copies to preserve positions, ` +
  `dropped ${summary.droppedPositions} positions, removed ${summary.removedOrphans} orphans`
