import { useNavigation } from 'expo-router'
import { createContext, type ReactNode, use, useEffect, useLayoutEffect, useMemo, useState } from 'react'
import { IS_ANDROID } from '#app/platform/system.ts'
import { AndroidSearchField } from '#app/ui/controls/search-field.tsx'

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

/** Returns the options of a header's search bar. */
export const searchBarOptions = (set: (text: string) => void, placeholder: string) => ({
  hideWhenScrolling: false,
  placeholder,
  onCancelButtonPress: () => set(''),
  onChangeText: ({ nativeEvent }: { nativeEvent: { text: string } }) => set(nativeEvent.text),
})

/** A page's search field: on Android within the page, elsewhere in the header. */
export function PageSearchField(props: {
  value: string
  onChangeText: (text: string) => void
  placeholder: string
  /** For Android's field. */
  className?: string
}) {
  const { onChangeText, placeholder } = props
  const navigation = useNavigation()
  useLayoutEffect(() => {
    if (!IS_ANDROID)
      navigation.setOptions({ headerSearchBarOptions: searchBarOptions(onChangeText, placeholder) })
  }, [navigation, onChangeText, placeholder])
  return IS_ANDROID ? <AndroidSearchField {...props} /> : null
}
