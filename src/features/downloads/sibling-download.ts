import { logger } from '#app/core/logging/logger.ts'
import { type BookLinkMember, getBookLinkState } from '#app/database/links/book-link-state.ts'
import type { BookFormat } from '#app/database/schema.ts'
import { queueUnwantedDownload } from './queries.ts'

/* Downloads a linked copy of a book from another server when its own server no longer has the file. */

/** Empty for a book that isn't linked. */
export async function entryMembers(bookUuid: string): Promise<BookLinkMember[]> {
  const { groupUuid, members } = await getBookLinkState(bookUuid)
  return groupUuid ? members : []
}

function siblingToDownload(
  members: readonly BookLinkMember[],
  bookUuid: string,
  format: BookFormat,
): string | null {
  if (format === 'readaloud') return null
  const statusOf = (member: BookLinkMember) => member[`${format}DownloadStatus`] ?? 'NONE'
  const candidates = members.filter(
    (member) => member.bookUuid !== bookUuid && (format === 'ebook' ? member.hasEbook : member.hasAudiobook),
  )
  if (candidates.some((member) => ['DOWNLOADED', 'DOWNLOADING', 'QUEUED'].includes(statusOf(member))))
    return null
  return candidates.find((member) => member.serverUuid && statusOf(member) === 'NONE')?.bookUuid ?? null
}

/** Returns the copy that was queued. Pass `members` when the book has been deleted already. */
export async function queueSiblingDownload(
  bookUuid: string,
  format: BookFormat,
  members?: readonly BookLinkMember[],
): Promise<string | null> {
  const sibling = siblingToDownload(members ?? (await entryMembers(bookUuid)), bookUuid, format)
  if (!sibling || !(await queueUnwantedDownload({ bookUuid: sibling, format }))) return null
  logger.info(
    `[linked-download] ${format} of ${bookUuid} is gone from its server; queued it from ${sibling}, another copy of the same book`,
  )
  return sibling
}
