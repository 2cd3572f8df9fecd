import { logger } from '#app/core/logging/logger.ts'
import { syncErrorMessage } from '#app/lib/error-text.ts'
import { listShownEpisodes, type ShownEpisode } from './episode-queries.ts'
import { nextEpisode } from './episode-rules.ts'

let writes = Promise.resolve()

/** Runs one after another what reads or stores the progress of episodes. A failure is logged, and the next one runs. */
export function queueProgressWork(name: string, run: () => Promise<void>): void {
  writes = writes
    .then(run)
    .catch((error: unknown) => logger.warn(`[podcasts] ${name} failed`, syncErrorMessage(error)))
}

/** Returns the episode that Play starts when no place is left to resume. One that has just ended counts as played. */
export async function findNextEpisode(bookUuid: string): Promise<ShownEpisode | undefined> {
  await writes
  return nextEpisode(await listShownEpisodes(bookUuid))
}
