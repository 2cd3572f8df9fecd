export const LOG_PREFIX = '[patreonSyncListener]'

/** Books that were opened while being rebuilt. Their publication is read again after they are closed. */
export const staleWhileOpen = new Set<string>()
