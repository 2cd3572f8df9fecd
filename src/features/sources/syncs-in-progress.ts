/** The servers whose library is being read now: a second sync of the same server would find nothing new. */
export const absSyncInProgress = new Set<string>()
export const plexSyncInProgress = new Set<string>()

const RECHECK_MS = 250
/**
 * Requests a sync after the running one has ended. Needed after a change on the server, which the running sync may have
 * missed.
 */
export function requestAfterRunningSync(
  inProgress: ReadonlySet<string>,
  serverUuid: string,
  request: () => void,
): void {
  if (inProgress.has(serverUuid))
    setTimeout(() => requestAfterRunningSync(inProgress, serverUuid, request), RECHECK_MS)
  else request()
}
