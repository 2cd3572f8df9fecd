import { logger } from '#app/core/logging/logger.ts'
import { syncErrorMessage } from '#app/lib/error-text.ts'
import { audioSeekOf } from '#app/lib/publication/locator-fractions.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import {
  getEpisodeProgress,
  listShownEpisodes,
  type ShownEpisode,
  writeEpisodeProgress,
} from './episode-queries.ts'
import { episodeForHref, nextEpisode, nextEpisodeProgress } from './episode-rules.ts'

let writes = Promise.resolve()

/** Runs one after another what reads or stores the progress of episodes. A failure is logged, and the next one runs. */
export function queueProgressWork(name: string, run: () => Promise<void>): void {
  writes = writes
    .then(run)
    .catch((error: unknown) => logger.warn(`[podcasts] ${name} failed`, syncErrorMessage(error)))
}

type Heard = { positionSeconds: number; at: number; trackSeconds?: number }
/** Stores how far an episode was heard. Returns false when nothing has changed enough. */
export async function storeEpisodeProgress(
  bookUuid: string,
  episodeId: string,
  { positionSeconds, at, trackSeconds = 0 }: Heard,
): Promise<boolean> {
  const stored = await getEpisodeProgress(bookUuid, episodeId)
  const durationSeconds = stored?.durationSeconds || trackSeconds
  const next = stored && nextEpisodeProgress(stored, { positionSeconds, durationSeconds, now: at })
  if (next) await writeEpisodeProgress(bookUuid, episodeId, stored, next)
  return !!next
}

/** For a show's place from another device. */
export async function storePlaceInShow(bookUuid: string, place: Locator, at: number): Promise<void> {
  const { relativeUri, position: positionSeconds } = audioSeekOf(place)
  queueProgressWork('storing the place of another device', async () => {
    const episode = episodeForHref(await listShownEpisodes(bookUuid), relativeUri)
    if (episode) await storeEpisodeProgress(bookUuid, episode.episodeId, { positionSeconds, at })
  })
  await writes
}

/** Returns the episode that Play starts when no place is left to resume. One that has just ended counts as played. */
export async function findNextEpisode(bookUuid: string): Promise<ShownEpisode | undefined> {
  await writes
  return nextEpisode(await listShownEpisodes(bookUuid))
}
