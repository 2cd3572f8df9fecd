import { describeSchedule, detectSchedule } from '#app/features/serials/schedule.ts'
import { IN_BROWSER } from '#app/platform/system.ts'
import type { RoyalRoadFollow } from '#app/services/royal-road/queries.ts'

function ageText(checkedAt: number | null, now: number): string {
  if (checkedAt === null) return 'never'
  const minutes = Math.round((now - checkedAt) / 60_000)
  if (minutes < 1) return 'just now'
  if (minutes < 60) return `${minutes} min ago`
  const hours = Math.round(minutes / 60)
  return hours < 24 ? `${hours} h ago` : `${Math.round(hours / 24)} d ago`
}

export function followSubtitle(
  { checkError, unreadCount, chapters, checkedAt }: RoyalRoadFollow,
  now: number,
): string {
  if (checkError) return `Couldn't check: ${checkError}`
  return unreadCount
    ? `${unreadCount} new · ${chapters[0]?.title}`
    : `Up to date · checked ${ageText(checkedAt, now)}`
}

/** Where the story's web pages are opened. */
const BROWSER_NAME = IN_BROWSER ? 'a new tab' : 'Safari'
export const OPEN_OUTSIDE = `Open in ${BROWSER_NAME}`

export function chaptersFooter({ chapters }: RoyalRoadFollow): string {
  const now = Date.now()
  const postTimes = chapters.map(({ publishedAt }) => publishedAt ?? 0)
  const schedule = detectSchedule(postTimes, now)
  return `${schedule ? `${describeSchedule(schedule, now)}. ` : ''}Every chapter is in the book's Contents. The story page in ${BROWSER_NAME} has the author's links and comments.`
}
