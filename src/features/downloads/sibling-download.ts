import { logger } from '#app/core/logging/logger.ts'
import { type BookLinkMember, getBookLinkState } from '#app/database/links/book-link-state.ts'
import { readRow } from '#app/database/read-row.ts'
import type { DownloadOrigin } from '#app/database/schema.ts'
import type { DownloadTarget } from '#app/database/storage/download-budget.ts'
import { getDownloadSources, serverIsOn } from '#app/database/storage/download-sources.ts'
import { queueMissingDownloads } from './queries.ts'

/* Downloads a linked copy of a book from another server when its own server no longer has the file. */

/** A download that its server can no longer provide. */
type LostDownload = DownloadTarget & {
  downloadOrigin: DownloadOrigin | null
  /** Empty for a book that isn't linked. */
  members: readonly BookLinkMember[]
}

/** Reads what `queueSiblingDownload` needs. Call it before the book is deleted. */
export async function readLostDownload({ bookUuid, format }: DownloadTarget): Promise<LostDownload> {
  const row = await readRow(format, { bookUuid }, 'downloadOrigin')
  const { groupUuid, members } = await getBookLinkState(bookUuid)
  return { bookUuid, format, downloadOrigin: row?.downloadOrigin ?? null, members: groupUuid ? members : [] }
}

async function siblingToDownload({ members, bookUuid, format }: LostDownload): Promise<string | null> {
  if (format === 'readaloud') return null
  const statusOf = (member: BookLinkMember) => member[`${format}DownloadStatus`] ?? 'NONE'
  const candidates = members.filter(
    (member) => member.bookUuid !== bookUuid && (format === 'ebook' ? member.hasEbook : member.hasAudiobook),
  )
  if (candidates.some((member) => ['DOWNLOADED', 'DOWNLOADING', 'QUEUED'].includes(statusOf(member))))
    return null
  const idle = candidates.filter((member) => member.serverUuid && statusOf(member) === 'NONE')
  const sources = await getDownloadSources(idle.map((member) => member.bookUuid))
  // From a server that is switched off, it would never arrive
  return idle.find((member) => serverIsOn(sources.get(member.bookUuid)!))?.bookUuid ?? null
}

/** Returns the copy that was queued. */
export async function queueSiblingDownload(lost: LostDownload): Promise<string | null> {
  const { bookUuid, format, downloadOrigin } = lost
  const sibling = await siblingToDownload(lost)
  if (!sibling || !(await queueMissingDownloads([{ bookUuid: sibling, format }], downloadOrigin))) return null
  logger.info(
    `[linked-download] ${format} of ${bookUuid} is gone from its server; queued it from ${sibling}, another copy of the same book`,
  )
  return sibling
}
