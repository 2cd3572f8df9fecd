import { difference, union } from 'es-toolkit/array'
import { createTimeSlicer } from '#app/core/idle.ts'
import { logger } from '#app/core/logging/logger.ts'
import { getDownloadStatus } from '#app/features/downloads/queries.ts'
import { isDownloadActive } from '#app/features/library/download-status.ts'
import {
  contentFile,
  contentHref,
  createContentFolder,
  listContentFiles,
  readStateFile,
  serialFolder,
  writePackage,
} from '#app/features/serials/epub-folder.ts'
import { completeChapter } from '#app/features/serials/pictures.ts'
import {
  isCutShort,
  keepPlaceInChapter,
  leaveRemovedChapters,
} from '#app/features/serials/rewritten-chapters.ts'
import { wrapInDocument } from '#app/features/serials/xhtml.ts'
import { createSerializer } from '#app/lib/async/serialized.ts'
import { isRecord } from '#app/lib/json/is-record.ts'
import { chapterWords } from '#app/lib/publication/chapter-text.ts'
import { files } from '#app/platform/storage/files.ts'
import {
  CHAPTER_FORMAT_VERSION,
  chapterEntry,
  planRebuild,
  postChapterBody,
  postStamp,
} from './chapter-plan.ts'
import type { PatreonPost } from './client.ts'
import { LOG_PREFIX } from './open-books.ts'

export type CampaignBook = { bookUuid: string; campaignId: string; title: string }
export type SyncState = {
  postIds: string[]
  postDates: number[]
  checkedAt: number | null
  /** The reading position has been converted for this list of chapters. */
  progressReconciled: boolean
  chapterFormat: number | null
  /** By the id of each post whose chapter is stored. Empty where a picture is missing. */
  stamps: Record<string, unknown> | null
  /** The posts whose chapter only says that they are for a higher tier. Null in books of earlier versions. */
  lockedIds: string[] | null
  /** Files were rewritten, but the manifest and positions of the ebook row haven't been updated yet. */
  manifestStale: boolean
}
type BuildKind = 'download' | 'update'

const STATE_FILE = 'lectern-sync.json'

/** Runs downloads, updates and refreshes of a book one after another. */
export const withBookLock = createSerializer()

export async function readSyncState(bookUuid: string): Promise<SyncState | null> {
  const stored = await readStateFile(bookUuid, STATE_FILE)
  if (!stored || !Array.isArray(stored.postIds)) return null
  const { postDates, checkedAt, chapterFormat, stamps, lockedIds } = stored
  return {
    postIds: stored.postIds.filter((id) => typeof id === 'string'),
    postDates: Array.isArray(postDates) ? postDates.filter((date) => typeof date === 'number') : [],
    checkedAt: typeof checkedAt === 'number' ? checkedAt : null,
    progressReconciled: stored.progressReconciled === true,
    chapterFormat: typeof chapterFormat === 'number' ? chapterFormat : null,
    stamps: isRecord(stamps) ? stamps : null,
    lockedIds: Array.isArray(lockedIds) ? lockedIds.filter((id) => typeof id === 'string') : null,
    manifestStale: stored.manifestStale === true,
  }
}

export const writeSyncState = (bookUuid: string, state: SyncState): Promise<void> =>
  files.writeText(contentFile(bookUuid, STATE_FILE), JSON.stringify(state))

export const readEbookStatus = (bookUuid: string) => getDownloadStatus({ bookUuid, format: 'ebook' })

export async function stampPosts(posts: readonly PatreonPost[]): Promise<Record<string, string>> {
  const slicer = createTimeSlicer()
  const stamps: Record<string, string> = {}
  for (const post of posts) {
    stamps[post.id] = postStamp(post)
    await slicer.breathe()
  }
  return stamps
}

/**
 * Returns whether the user still wants the book, and deletes what was written otherwise. The download can be cancelled
 * or removed during a build.
 */
async function isStillWanted(bookUuid: string, kind: BuildKind): Promise<boolean> {
  const status = await readEbookStatus(bookUuid)
  // A restored backup puts a running download back to "QUEUED"
  const isActive = isDownloadActive(status)
  if (status !== 'DOWNLOADED' && !isActive)
    await files.deleteAsync(serialFolder(bookUuid), { idempotent: true })
  return kind === 'download' ? isActive : status === 'DOWNLOADED'
}

/** Pairs the chapters of posts that were taken off Patreon with those where their readers go on. */
function successorsOfRemoved(storedIds: readonly string[], posts: readonly PatreonPost[]) {
  const ids = posts.map(({ id }) => id)
  const order = union(storedIds, ids)
  const hrefOf = (id: string) => contentHref(chapterEntry({ id, title: '' }).href)
  return difference(storedIds, ids).map((removed) => {
    const next = order.slice(order.indexOf(removed)).find((id) => ids.includes(id))
    return [hrefOf(removed), hrefOf(next ?? ids.at(-1)!)] as const
  })
}

/** Writes the changed chapters, then the sync state. Returns that state, or null when the book is no longer wanted. */
export async function writeCampaignBook(
  { bookUuid, campaignId, title }: CampaignBook,
  {
    kind,
    posts,
    stamps,
    stored,
  }: {
    kind: BuildKind
    posts: readonly PatreonPost[]
    stamps: Record<string, string>
    stored: SyncState | null
  },
): Promise<SyncState | null> {
  const existing = await listContentFiles(bookUuid)
  const { write, keep, remove, changed } = planRebuild({ posts, stamps, stored, existing })
  const written: Record<string, unknown> = {
    ...stamps,
    ...Object.fromEntries(keep.map(({ id }) => [id, stored?.stamps?.[id]])),
  }
  const rebuilds = changed || kind === 'download'
  if (rebuilds) {
    await createContentFolder(bookUuid)
    for (const post of write) {
      const { id, href, title: heading } = chapterEntry(post)
      const file = contentFile(bookUuid, href)
      const before = existing.has(href) ? await files.readText(file) : null
      const chapter = { id, body: postChapterBody(post), page: post.url, existing }
      if (before !== null && isCutShort(chapterWords(before), chapterWords(chapter.body))) continue
      const { body, isComplete } = await completeChapter(bookUuid, chapter)
      // It is written again with the next new post, if that can still be read
      if (!isComplete) written[post.id] = ''
      const after = wrapInDocument(body, heading)
      await files.writeText(file, after)
      if (before !== null) await keepPlaceInChapter(bookUuid, contentHref(href), before, after)
    }
    await leaveRemovedChapters(bookUuid, successorsOfRemoved(stored?.postIds ?? [], posts))
    await writePackage(bookUuid, {
      identifier: `patreon-campaign-${campaignId}`,
      title,
      contentsHeading: 'Table of Contents',
      chapters: posts.map(chapterEntry),
    })
    // Only now that the package document no longer lists them, so that an interrupted build leaves a complete book
    for (const name of remove) await files.deleteAsync(contentFile(bookUuid, name), { idempotent: true })
    if (!(await isStillWanted(bookUuid, kind))) return null
    logger.info(
      `${LOG_PREFIX} ${kind === 'download' ? 'built' : 'updated'} campaign ${campaignId}: ${write.length} of ${posts.length} chapters written, ${remove.length} removed`,
    )
  }
  const state: SyncState = {
    postIds: posts.map(({ id }) => id),
    postDates: posts.map(({ publishedAt }) => Date.parse(publishedAt)).filter(Number.isFinite),
    checkedAt: Date.now(),
    progressReconciled: true,
    chapterFormat: CHAPTER_FORMAT_VERSION,
    stamps: written,
    lockedIds: posts.filter((post) => !post.currentUserCanView && !keep.includes(post)).map(({ id }) => id),
    manifestStale: rebuilds || Boolean(stored?.manifestStale),
  }
  await writeSyncState(bookUuid, state)
  return state
}
