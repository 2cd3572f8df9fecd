import { clamp } from 'es-toolkit/math'
import { NEW_EPISODE_WINDOW_MS } from '#app/database/books/serials.ts'
import { isSameChapter } from '#app/lib/publication/hrefs.ts'
import { audioSeekOf } from '#app/lib/publication/locator-fractions.ts'
import type { Locator } from '#app/lib/publication/locator.ts'

const EPISODE_FINISH_REMAINING_SECONDS = 30
const EPISODE_FINISH_FRACTION = 0.98
/** A place this close to the end of the last episode leaves nothing to hear. */
export const END_SECONDS = 2
/** The progress of a playing episode is written at most this often. */
export const EPISODE_PROGRESS_WRITE_MS = 15_000

type PlayState = { positionSeconds: number; finishedAt: number | null }
export type EpisodeProgress = PlayState & { lastPlayedAt: number }

const isEpisodeFinishedAt = (positionSeconds: number, durationSeconds: number): boolean =>
  durationSeconds > 0 &&
  (durationSeconds - positionSeconds <= EPISODE_FINISH_REMAINING_SECONDS ||
    positionSeconds / durationSeconds >= EPISODE_FINISH_FRACTION)

/**
 * Returns the progress to store, or null when nothing has changed enough. A played episode stays played while it is
 * replayed.
 */
export function nextEpisodeProgress(
  stored: PlayState,
  sample: { positionSeconds: number; durationSeconds: number; now: number },
): EpisodeProgress | null {
  const reached = Math.max(0, sample.positionSeconds)
  const finishedNow = isEpisodeFinishedAt(reached, sample.durationSeconds)
  const finishedAt = stored.finishedAt ?? (finishedNow ? sample.now : null)
  const positionSeconds = finishedNow ? 0 : reached
  const changed = finishedAt !== stored.finishedAt || Math.abs(positionSeconds - stored.positionSeconds) >= 1
  return changed ? { positionSeconds, finishedAt, lastPlayedAt: sample.now } : null
}

export const episodeResumeSeconds = (episode: PlayState): number =>
  episode.finishedAt === null ? episode.positionSeconds : 0

/** Returns the episode with which a show that was heard to its end goes on: the first unplayed one, or else the first. */
export const nextEpisode = <Episode extends Pick<PlayState, 'finishedAt'>>(
  episodes: readonly Episode[],
): Episode | undefined => episodes.find(({ finishedAt }) => finishedAt === null) ?? episodes[0]

export function episodeFraction(episode: PlayState, durationSeconds: number): number {
  if (episode.finishedAt !== null) return 1
  return durationSeconds > 0 ? clamp(episode.positionSeconds / durationSeconds, 0, 1) : 0
}

/** Returns whether an episode is new. Those that arrived together with their show never are. */
const isNewEpisode = (episode: PlayState & { addedAt: number }, showAddedAt: number, now: number): boolean =>
  episode.finishedAt === null &&
  episode.positionSeconds <= 0 &&
  episode.addedAt > showAddedAt &&
  now - episode.addedAt <= NEW_EPISODE_WINDOW_MS

const latest = (times: readonly (number | null)[]) =>
  times.reduce<number | null>(
    (most, time) => (time !== null && (most === null || time > most) ? time : most),
    null,
  )

export function summarizeShow(
  episodes: readonly (PlayState & { addedAt: number; publishedAt: number | null })[],
  showAddedAt: number,
  now: number,
) {
  const fresh = episodes.filter((episode) => isNewEpisode(episode, showAddedAt, now))
  return {
    episodeCount: episodes.length,
    unplayedCount: episodes.filter(({ finishedAt }) => finishedAt === null).length,
    newCount: fresh.length,
    latestPublishedAt: latest(episodes.map(({ publishedAt }) => publishedAt)),
    latestNewAt: latest(fresh.map(({ addedAt }) => addedAt)),
  }
}

export type PodcastShowType = 'episodic' | 'serial'
export const parseShowType = (value: unknown): PodcastShowType =>
  typeof value === 'string' && value.trim().toLowerCase() === 'serial' ? 'serial' : 'episodic'

type Sortable = {
  episodeId: string
  publishedAt: number | null
  season: string | null
  episodeNumber: string | null
  episodeType: string | null
}
/** NaN stands for an absent value, which sorts last. */
const sortKeys: Record<PodcastShowType, (episode: Sortable) => number[]> = {
  serial: (episode) => [
    episode.episodeType === 'trailer' ? 0 : 1,
    parseInt(episode.season ?? '', 10),
    parseInt(episode.episodeNumber ?? '', 10),
    episode.publishedAt ?? NaN,
  ],
  episodic: (episode) => [-(episode.publishedAt ?? NaN)],
}

export function orderEpisodes<Episode extends Sortable>(
  episodes: readonly Episode[],
  showType: string,
): Episode[] {
  const keysOf = sortKeys[showType === 'serial' ? 'serial' : 'episodic']
  return episodes
    .map((episode) => ({ episode, keys: keysOf(episode).map((key) => (Number.isNaN(key) ? Infinity : key)) }))
    .toSorted((a, b) => {
      const at = a.keys.findIndex((key, index) => key !== b.keys[index])
      return at < 0 ? a.episode.episodeId.localeCompare(b.episode.episodeId) : a.keys[at]! - b.keys[at]!
    })
    .map(({ episode }) => episode)
}

export function episodeLocalFilename({
  episodeId,
  extension,
}: {
  episodeId: string
  extension: string | null
}): string {
  const name = episodeId.replace(/[^\w-]+/g, '_').slice(0, 80) || 'untitled'
  return `episode-${name}${extension && /^\.[a-z\d]{1,5}$/i.test(extension) ? extension.toLowerCase() : '.mp3'}`
}

/**
 * Returns whether nothing is left of a show where it was heard: that was the end of its last episode, or one that the
 * server has deleted. The place's share of the show doesn't tell: of a long one, an episode is hardly any.
 */
export function isShowOver(
  place: Locator | null | undefined,
  tracks: readonly { href: string; duration?: number }[] | null | undefined,
): boolean {
  const last = tracks?.at(-1)
  if (!place?.href || !last) return false
  const { relativeUri, position } = audioSeekOf(place)
  const isHeard = ({ href }: { href: string }) => isSameChapter(href, relativeUri)
  if (!isHeard(last)) return !tracks!.some(isHeard)
  return !!last.duration && last.duration - position < END_SECONDS
}

/** Finds an episode by the address of its sound, in which another device or a backup can have another one of the server. */
export const episodeForHref = <Episode extends { audioUrl: string }>(
  episodes: readonly Episode[],
  href: string | null | undefined,
): Episode | null => (href && episodes.find(({ audioUrl }) => isSameChapter(audioUrl, href))) || null
