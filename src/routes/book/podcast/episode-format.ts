import type { PodcastEpisodeRecord } from '#app/features/podcasts/episode-queries.ts'
import { episodeFraction, episodeResumeSeconds } from '#app/features/podcasts/episode-rules.ts'
import { isSameChapter } from '#app/lib/publication/hrefs.ts'
import type { AudiobookManifest } from '#app/lib/publication/manifests.ts'
import { countOf } from '#app/lib/text/format.ts'
import { replaceTags } from '#app/lib/text/markup.ts'

const MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec']

export const DOWNLOAD_MARKS = {
  NONE: null,
  WANTED: { icon: 'icloud.and.arrow.down', label: 'Waiting to download' },
  DOWNLOADING: { icon: 'icloud.and.arrow.down', label: 'Downloading' },
  DOWNLOADED: { icon: 'arrow.down.circle.fill', label: 'Downloaded' },
}

export type EpisodeRowModel = {
  episodeId: string
  title: string
  /** The line above the title: "Mar 5 · 12 min left". */
  detail: string
  /** Set only while the episode is in progress. */
  fraction: number | null
  played: boolean
  download: keyof typeof DOWNLOAD_MARKS
  resumeSeconds: number
  accessibilityLabel: string
}

type Episode = Pick<
  PodcastEpisodeRecord,
  | 'episodeId'
  | 'title'
  | 'publishedAt'
  | 'durationSeconds'
  | 'positionSeconds'
  | 'finishedAt'
  | 'downloadStatus'
>

const join = (separator: string, pieces: readonly unknown[]) => pieces.filter(Boolean).join(separator)

function formatEpisodeDate(publishedAt: number | null, now: number): string | null {
  if (publishedAt === null) return null
  const date = new Date(publishedAt)
  const day = `${MONTHS[date.getMonth()]} ${date.getDate()}`
  return date.getFullYear() === new Date(now).getFullYear() ? day : `${day}, ${date.getFullYear()}`
}

export function formatEpisodeDuration(seconds: number): string {
  const minutes = Math.round(seconds / 60)
  if (minutes < 1) return 'Under 1 min'
  return join(' ', [
    minutes >= 60 && `${Math.floor(minutes / 60)} hr`,
    minutes % 60 > 0 && `${minutes % 60} min`,
  ])
}

function timePart({ finishedAt, durationSeconds, positionSeconds }: Episode): string | null {
  if (finishedAt !== null) return 'Played'
  if (durationSeconds <= 0) return null
  return positionSeconds > 0
    ? `${formatEpisodeDuration(durationSeconds - positionSeconds)} left`
    : formatEpisodeDuration(durationSeconds)
}

function downloadMark({ downloadStatus }: Episode, downloading: boolean): EpisodeRowModel['download'] {
  if (downloadStatus === 'WANTED') return downloading ? 'DOWNLOADING' : 'WANTED'
  return downloadStatus === 'DOWNLOADED' ? 'DOWNLOADED' : 'NONE'
}

export function episodeRowModel(
  episode: Episode,
  { now, downloading }: { now: number; downloading: boolean },
): EpisodeRowModel {
  const { episodeId, title } = episode
  const played = episode.finishedAt !== null
  const detail = join(' · ', [formatEpisodeDate(episode.publishedAt, now), timePart(episode)])
  const download = downloadMark(episode, downloading)
  return {
    episodeId,
    title,
    detail,
    fraction:
      !played && episode.positionSeconds > 0 ? episodeFraction(episode, episode.durationSeconds) : null,
    played,
    download,
    resumeSeconds: episodeResumeSeconds(episode),
    accessibilityLabel: join(', ', [title, detail, DOWNLOAD_MARKS[download]?.label]),
  }
}

export const showSummaryLine = ({
  showType,
  episodeCount,
  unplayedCount,
}: {
  showType: string
  episodeCount: number
  unplayedCount: number
}): string =>
  join(' · ', [
    countOf(episodeCount, 'episode'),
    unplayedCount > 0 &&
      episodeCount > 0 &&
      `${unplayedCount === episodeCount ? 'all' : unplayedCount} unplayed`,
    showType === 'serial' && 'Serial',
  ])

const TAG_REPLACEMENTS = [
  [/<br\s*\/?>/gi, '\n'],
  [/<\/p>\s*<p[^>]*>/gi, '\n\n'],
  [/<[^>]*>/g, ''],
] as const
const TEXT_REPLACEMENTS = [
  [/&nbsp;/g, ' '],
  [/&amp;/g, '&'],
  [/&lt;/g, '<'],
  [/&gt;/g, '>'],
  [/&quot;/g, '"'],
  [/&#39;/g, "'"],
  [/[ \t]+/g, ' '],
  [/\n{3,}/g, '\n\n'],
] as const

/** Converts the markup of a feed to plain text with paragraphs. Returns null for an empty text. */
export const plainEpisodeText = (markup: string | null): string | null =>
  TEXT_REPLACEMENTS.reduce(
    (text, [pattern, replacement]) => text.replace(pattern, replacement),
    TAG_REPLACEMENTS.reduce((text, [tag, by]) => replaceTags(text, tag, by), markup ?? ''),
  ).trim() || null

export const episodeTrackHref = (
  manifest: AudiobookManifest | null | undefined,
  { audioUrl }: { audioUrl: string },
): string | null => manifest?.readingOrder?.find(({ href }) => isSameChapter(href, audioUrl))?.href ?? null
