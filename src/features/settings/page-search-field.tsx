import { useNavigation } from 'expo-router'
import { useLayoutEffect } from 'react'
import { searchBarOptions } from '#app/features/navigation/search.tsx'
import { IS_ANDROID } from '#app/platform/system.ts'
import { AndroidSearchField } from '#app/ui/controls/search-field.tsx'

type Props = { value: string; onChangeText: (text: string) => void; placeholder: string }

/** A page's search field: on Android within the page, elsewhere in the header. */
export function PageSearchField(props: Props) {
  const { onChangeText, placeholder } = props
  const navigation = useNavigation()
  useLayoutEffect(() => {
    if (!IS_ANDROID)
      navigation.setOptions({ headerSearchBarOptions: searchBarOptions(onChangeText, placeholder) })
  }, [navigation, onChangeText, placeholder])
  return IS_ANDROID ? <AndroidSearchField {...props} className="mb-4" /> : null
}
