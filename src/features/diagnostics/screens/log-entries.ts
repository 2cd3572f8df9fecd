import { LOGS_DIR, parseLogFileDate } from '#app/core/logging/log-files.ts'
import { files } from '#app/platform/storage/files.ts'

/** `date` is midnight UTC of the file's day. */
export type LogFileEntry = { name: string; uri: string; date: Date; size: number }

/** Returns the newest first. Rejects only when the folder can't be read. */
export async function listLogFiles(): Promise<LogFileEntry[]> {
  const daily = (await files.list(LOGS_DIR)).flatMap((name) => {
    const date = parseLogFileDate(name)
    return date ? { name, uri: `${LOGS_DIR}/${name}`, date } : []
  })
  const entries = await Promise.all(
    daily.map(async (entry) => {
      const found = await files.information(entry.uri).catch(() => null)
      return { ...entry, size: found?.isFolder ? 0 : (found?.size ?? 0) }
    }),
  )
  return entries.toSorted((a, b) => Number(b.date) - Number(a.date))
}

export function logDayLabel(date: Date): string {
  const now = new Date()
  const today = Date.UTC(now.getFullYear(), now.getMonth(), now.getDate())
  const daysAgo = Math.round((today - date.getTime()) / 86_400_000)
  return (
    ['Today', 'Yesterday'][daysAgo] ??
    date.toLocaleDateString(undefined, { month: 'short', day: 'numeric', timeZone: 'UTC' })
  )
}
