import type { SerialChapter } from '#app/database/schema.ts'

export type RoyalRoadChapter = SerialChapter
const MAX_KEPT_CHAPTERS = 5000

const timeOf = ({ publishedAt }: RoyalRoadChapter) => publishedAt ?? 0

/** Merges chapters, newest first. A new chapter replaces the stored one with its id. */
export const mergeChapters = (
  stored: readonly RoyalRoadChapter[],
  incoming: readonly RoyalRoadChapter[],
): RoyalRoadChapter[] =>
  [...new Map([...stored, ...incoming].map((chapter) => [chapter.id, chapter])).values()]
    .toSorted((a, b) => timeOf(b) - timeOf(a))
    .slice(0, MAX_KEPT_CHAPTERS)

export const newestPublishedAt = (chapters: readonly RoyalRoadChapter[]): number =>
  chapters.reduce((newest, chapter) => Math.max(newest, timeOf(chapter)), 0)

export const isUnread = (
  chapter: RoyalRoadChapter,
  readThroughAt: number,
  openedIds: ReadonlySet<string>,
): boolean => timeOf(chapter) > readThroughAt && !openedIds.has(chapter.id)

export const unreadChapters = (
  chapters: readonly RoyalRoadChapter[],
  readThroughAt: number,
  openedIds: ReadonlySet<string>,
): RoyalRoadChapter[] => chapters.filter((chapter) => isUnread(chapter, readThroughAt, openedIds))

export const chaptersToNotify = (
  chapters: readonly RoyalRoadChapter[],
  notifiedThroughAt: number,
): RoyalRoadChapter[] => chapters.filter((chapter) => timeOf(chapter) > notifiedThroughAt)
