type LibraryFacts = {
  loaded: boolean
  isEmpty: boolean
  /** A search or a filter is active. */
  narrowed: boolean
  sourcesLoaded: boolean
  hasSources: boolean
}

/**
 * Chooses the message of an empty list. There is none while loading, so that it doesn't flash before the rows appear.
 */
export function emptyLibraryState(facts: LibraryFacts): 'none' | 'noMatch' | 'addSource' | 'noBooks' {
  if (!facts.loaded || !facts.isEmpty) return 'none'
  if (facts.narrowed) return 'noMatch'
  return facts.sourcesLoaded && !facts.hasSources ? 'addSource' : 'noBooks'
}

/** Returns true as well during a refetch and after a failed first attempt. */
export const queryHasAnswered = (query: { isUninitialized: boolean; isLoading: boolean }): boolean =>
  !query.isUninitialized && !query.isLoading
