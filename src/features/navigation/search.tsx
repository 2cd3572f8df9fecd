import { createContext, use, useEffect, useMemo, useState, type ReactNode } from 'react'

const SEARCH_DEBOUNCE_MS = 200

const SearchInputContext = createContext('')
const SearchContext = createContext('')
const SearchDispatchContext = createContext<(text: string) => void>(() => {})

/** What is typed in the search field: at once. */
export const useHomeSearchInput = () => use(SearchInputContext)
/** The same once the typing rests, for what reads the library. */
export const useHomeSearch = () => use(SearchContext)
export const useHomeSearchDispatch = () => use(SearchDispatchContext)

/** One search for all screens below. */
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

/** For the search bar of a header. */
export const searchBarOptions = (set: (text: string) => void, placeholder: string) => ({
  hideWhenScrolling: false,
  placeholder,
  onCancelButtonPress: () => set(''),
  onChangeText: ({ nativeEvent }: { nativeEvent: { text: string } }) => set(nativeEvent.text),
})
