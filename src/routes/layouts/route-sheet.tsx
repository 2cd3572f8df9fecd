import { useNavigation, useRoute } from 'expo-router'
import { DescriptorsContext } from 'expo-router/build/fork/native-stack/descriptors-context'
import { use, useEffect, useRef, type ComponentType, type ReactNode } from 'react'
import { useColorTheme } from '#app/ui/color-theme.ts'
import { TrueSheet, type TrueSheetHandle } from '#app/ui/sheets/true-sheet.tsx'
import { nameOf, type Route } from '#app/routes/route.ts'
import { inBrowser, OptionsHeader } from './screen-options.tsx'

/** A page of a stack as a sheet, in the browser. */
function RouteSheet({ sheet, children }: { sheet: NonNullable<Route['sheet']>; children: ReactNode }) {
  const navigation = useNavigation()
  const route = useRoute()
  const { background } = useColorTheme()
  // as the page itself has set them meanwhile
  const { options } = use(DescriptorsContext)[route.key]!
  const ref = useRef<TrueSheetHandle>(null)
  useEffect(() => ref.current?.present(), [])
  return (
    <TrueSheet
      ref={ref}
      label={options.title || nameOf(route.name)}
      backgroundColor={background}
      detents={sheet === 'content' ? ['auto'] : sheet}
      grabber
      scrollable={sheet !== 'content'}
      header={options.headerShown && <OptionsHeader options={options} />}
      onDidDismiss={() => {
        // a page with unsaved work asks before it goes, and must still be there when the answer is no
        if (options.gestureEnabled === false) ref.current?.present()
        navigation.goBack()
      }}
    >
      {children}
    </TrueSheet>
  )
}

/** What the route opens: the page as it is, or in a sheet where the platform doesn't make one by itself. */
export const inSheet = <Props extends object>(
  { sheet }: Route,
  Page: ComponentType<Props>,
): ComponentType<Props> =>
  sheet && inBrowser
    ? (props) => (
        <RouteSheet sheet={sheet}>
          <Page {...props} />
        </RouteSheet>
      )
    : Page
