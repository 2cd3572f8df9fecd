/** Servers whose library is being read now: a second sync of the same one has nothing to add. */
export const absSyncInProgress = new Set<string>()
export const plexSyncInProgress = new Set<string>()
