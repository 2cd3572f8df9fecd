export const LOG_PREFIX = '[patreonSyncListener]'

/** The book that is open in the reader, one at most. Its files must not change under it. */
export const openedBooks = new Set<string>()
/** Books that were opened while being rebuilt. Their publication is read again once they are closed. */
export const staleWhileOpen = new Set<string>()
