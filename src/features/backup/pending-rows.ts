import { mapValues } from 'es-toolkit/object'
import type { Kysely } from 'kysely'
import { logger } from '#app/core/logging/logger.ts'
import { isNumber } from '#app/database/links/book-keys.ts'
import { reattachOrphanedLinks } from '#app/database/links/orphan-links.ts'
import type { Database } from '#app/database/schema.ts'
import { queueAutoDownloadListBooks } from '#app/features/downloads/auto-download.ts'
import { noteRestored } from '#app/features/icloud-sync/records/after-restore.ts'
import { files } from '#app/platform/storage/files.ts'
import type { TableDump } from './archive-format.ts'
import {
  ensureBackupsFolder,
  oneOperationAtATime,
  pendingRowsFile,
  readOptionalJson,
} from './backup-folder.ts'
import {
  countDeferredRows,
  normalizePendingRows,
  type PendingRows,
  resolveDeferred,
} from './book-remapping.ts'
import { withoutDanglingRows } from './matching-rows.ts'
import { localBookIndex, readNumberedBooks, withNumberedBooks } from './table-dump.ts'
import { insertDeferredRows, withoutDeletedBooks } from './table-restore.ts'

/* Stores restored rows in a file until their books arrive. */

export const readPendingRows = async (handle?: Kysely<Database>): Promise<PendingRows> =>
  withoutDeletedBooks(
    normalizePendingRows(
      await readOptionalJson(pendingRowsFile(), '[backup] unreadable pending-restore.json, discarding'),
    ),
    handle,
  )

export async function writePendingRows(pending: PendingRows): Promise<void> {
  if (!countDeferredRows(pending)) return files.deleteAsync(pendingRowsFile(), { idempotent: true })
  await ensureBackupsFolder()
  await files.writeText(pendingRowsFile(), JSON.stringify(pending))
}

/** Adds the waiting rows to a new backup: this one replaces that from which they came. */
export async function withPendingRows(dump: TableDump): Promise<TableDump> {
  const pending = await readPendingRows()
  return mapValues(dump, (rows, table) => [...(rows ?? []), ...(pending[table] ?? []).map(({ row }) => row)])
}

/** The keys of the books for which rows wait, by uuid. A mere number can be that of another server's book. */
export const readPendingKeys = async (): Promise<[string, string][]> =>
  Object.values(await readPendingRows())
    .flat()
    .flatMap(({ bookUuid, bookKey }) =>
      bookUuid && bookKey && !isNumber(bookKey) ? [[bookUuid, bookKey]] : [],
    )

export const countPendingRestoreRows = async (): Promise<number> => countDeferredRows(await readPendingRows())

/** Inserts the waiting rows whose books have arrived. Returns how many. */
export const applyPendingRestoreRows = (): Promise<number> =>
  oneOperationAtATime(async () => {
    const pending = await readPendingRows()
    if (!countDeferredRows(pending)) return 0
    const { apply, keep, renamed } = resolveDeferred(
      pending,
      withNumberedBooks(await localBookIndex(), await readNumberedBooks()),
    )
    const applied = countDeferredRows(apply)
    if (!applied) return 0
    // A sync can have deleted their lists meanwhile
    await insertDeferredRows(await withoutDanglingRows(apply), renamed)
    await noteRestored(
      Object.fromEntries((apply.position ?? []).map((row) => [String(row.bookUuid), Number(row.timestamp)])),
    )
    await writePendingRows(keep)
    // The sync that brought the books has chosen which copies represent linked ones, but without these rows
    await reattachOrphanedLinks()
    if (apply.bookToList?.length) await queueAutoDownloadListBooks()
    logger.info(`[backup] applied ${applied} deferred row(s); ${countDeferredRows(keep)} still waiting`)
    return applied
  })
