import { createContext, type ReactNode, use, useEffect, useMemo, useState } from 'react'

const SEARCH_DEBOUNCE_MS = 200

const SearchInputContext = createContext('')
const SearchContext = createContext('')
const SearchDispatchContext = createContext<(text: string) => void>(() => {})

/** Returns the text in the search field, without delay. */
export const useHomeSearchInput = () => use(SearchInputContext)
/** Returns the same text once the user stops typing, for queries of the library. */
export const useHomeSearch = () => use(SearchContext)
export const useHomeSearchDispatch = () => use(SearchDispatchContext)

/** Shares one search among all screens below. */
export function HomeSearchProvider({ children }: { children: ReactNode }) {
  const [input, setInput] = useState('')
  const [rested, setRested] = useState('')
  useEffect(() => {
    if (!input) return
    const timer = setTimeout(() => setRested(input), SEARCH_DEBOUNCE_MS)
    return () => clearTimeout(timer)
  }, [input])
  const set = useMemo(
    () => (text: string) => {
      setInput(text)
      if (!text) setRested('')
    },
    [],
  )
  return (
    <SearchDispatchContext value={set}>
      <SearchInputContext value={input}>
        <SearchContext value={rested}>{children}</SearchContext>
      </SearchInputContext>
    </SearchDispatchContext>
  )
}
