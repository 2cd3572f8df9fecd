type LibraryFacts = {
  loaded: boolean
  isEmpty: boolean
  /** A search or a filter is in force. */
  narrowed: boolean
  sourcesLoaded: boolean
  hasSources: boolean
}

/** Chooses what an empty list says. It says nothing while loading, so that no message flashes before the rows. */
export function emptyLibraryState(facts: LibraryFacts): 'none' | 'noMatch' | 'addSource' | 'noBooks' {
  if (!facts.loaded || !facts.isEmpty) return 'none'
  if (facts.narrowed) return 'noMatch'
  return facts.sourcesLoaded && !facts.hasSources ? 'addSource' : 'noBooks'
}

/** A refetch or a failed first attempt counts as answered. */
export const queryHasAnswered = (query: { isUninitialized: boolean; isLoading: boolean }): boolean =>
  !query.isUninitialized && !query.isLoading
