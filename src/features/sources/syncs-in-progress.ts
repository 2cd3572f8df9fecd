import { delay } from 'es-toolkit/promise'

/** The servers whose library is being read now: a second sync of the same server would find nothing new. */
export const syncsInProgress = new Set<string>()

const RECHECK_MS = 250
/**
 * Resolves when the server isn't being synced. Needed before a sync that must see a change on the server, or read
 * everything again: the running one may have missed it.
 */
export async function runningSyncEnded(serverUuid: string): Promise<void> {
  while (syncsInProgress.has(serverUuid)) await delay(RECHECK_MS)
}
