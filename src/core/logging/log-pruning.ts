import { files } from '#app/platform/storage/files.ts'
import { LOG_SIZE_BUDGET_BYTES, LOGS_DIR, selectLogFilesOverBudget } from './log-files.ts'
import { logger } from './logger.ts'

async function sizeOf(name: string): Promise<number> {
  const found = await files.information(`${LOGS_DIR}/${name}`).catch(() => null)
  return found?.isFolder ? 0 : (found?.size ?? 0)
}

/** Once for each start. A log folder that can't be read stays as it is. */
export async function pruneOldLogs(): Promise<void> {
  try {
    const names = await files.list(LOGS_DIR)
    const found = await Promise.all(names.map(async (name) => ({ name, size: await sizeOf(name) })))
    const old = selectLogFilesOverBudget(found)
    for (const name of old) await files.deleteAsync(`${LOGS_DIR}/${name}`, { idempotent: true })
    if (old.length)
      logger.info(
        `logs: pruned ${old.length} file(s) over the ${Math.round(LOG_SIZE_BUDGET_BYTES / (1 << 20))}MB budget`,
      )
  } catch {
    // The next start tries again
  }
}
