import { logger } from '#app/core/logging/logger.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { audioSeekOf } from '#app/lib/publication/locator-fractions.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import { listShownEpisodes, type ShownEpisode, writeEpisodeProgress } from './episode-queries.ts'
import { episodeForHref, nextEpisode, nextEpisodeProgress } from './episode-rules.ts'

let writes = Promise.resolve()

/** Runs one after another what reads or stores the progress of episodes. A failure is logged, and the next one runs. */
export function queueProgressWork(name: string, run: () => Promise<void>): void {
  writes = writes
    .then(run)
    .catch((error: unknown) => logger.warn(`[podcasts] ${name} failed`, syncErrorMessage(error)))
}

export const findEpisode = async (bookUuid: string, href: string): Promise<ShownEpisode | null> =>
  episodeForHref(await listShownEpisodes(bookUuid), href)

/** Stores how far an episode was heard, unless hardly anything has changed. */
export async function storeEpisodeProgress(
  { bookUuid, relativeUri, duration = 0 }: { bookUuid: string; relativeUri: string; duration?: number },
  positionSeconds: number,
  at: number,
): Promise<void> {
  const stored = await findEpisode(bookUuid, relativeUri)
  const durationSeconds = stored?.durationSeconds || duration
  const next = stored && nextEpisodeProgress(stored, { positionSeconds, durationSeconds, now: at })
  if (next) await writeEpisodeProgress(bookUuid, stored, next)
}

/** For a show's place from another device. */
export async function storePlaceInShow(bookUuid: string, place: Locator, at: number): Promise<void> {
  const { relativeUri, position } = audioSeekOf(place)
  queueProgressWork('storing the place of another device', () =>
    storeEpisodeProgress({ bookUuid, relativeUri }, position, at),
  )
  await writes
}

/** Returns the episode that Play starts when no place is left to resume. One that has just ended counts as played. */
export async function findNextEpisode(bookUuid: string): Promise<ShownEpisode | undefined> {
  await writes
  return nextEpisode(await listShownEpisodes(bookUuid))
}
