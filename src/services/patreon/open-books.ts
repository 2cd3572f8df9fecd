export const LOG_PREFIX = '[patreonSyncListener]'

/** The book that is open in the reader, at most one. Its files must not change until it is closed. */
export const openedBooks = new Set<string>()
/** Books that were opened while being rebuilt. Their publication is read again after they are closed. */
export const staleWhileOpen = new Set<string>()
