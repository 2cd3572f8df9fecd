/** Servers whose library is being read now: a second sync of the same one has nothing to add. */
export const absSyncInProgress = new Set<string>()
export const plexSyncInProgress = new Set<string>()

const RECHECK_MS = 250
/** For a change made on the server: a running sync may have listed the books before it, and would swallow the request. */
export function requestAfterRunningSync(
  inProgress: ReadonlySet<string>,
  serverUuid: string,
  request: () => void,
): void {
  if (inProgress.has(serverUuid))
    setTimeout(() => requestAfterRunningSync(inProgress, serverUuid, request), RECHECK_MS)
  else request()
}
