import { useNavigation } from 'expo-router'
import { useLayoutEffect } from 'react'
import { IS_ANDROID } from '#app/platform/system.ts'
import { AndroidSearchField } from './search-field.tsx'

/** Returns the options of a header's search bar. */
export const searchBarOptions = (set: (text: string) => void, placeholder: string) => ({
  hideWhenScrolling: false,
  placeholder,
  onCancelButtonPress: () => set(''),
  onChangeText: ({ nativeEvent }: { nativeEvent: { text: string } }) => set(nativeEvent.text),
})

type Props = {
  value: string
  onChangeText: (text: string) => void
  placeholder: string
  /** For Android's field. */
  className?: string
}

/** A page's search field. It is in the header, except on Android, which has it within the page. */
export function PageSearchField(props: Props) {
  const { onChangeText, placeholder } = props
  const navigation = useNavigation()
  useLayoutEffect(() => {
    if (!IS_ANDROID)
      navigation.setOptions({ headerSearchBarOptions: searchBarOptions(onChangeText, placeholder) })
  }, [navigation, onChangeText, placeholder])
  return IS_ANDROID ? <AndroidSearchField {...props} /> : null
}
