import { useNavigation, useRoute } from 'expo-router'
import { DescriptorsContext } from 'expo-router/build/fork/native-stack/descriptors-context'
import { use, useEffect, useRef, type ComponentType, type ReactNode } from 'react'
import { DRAWN_BY_BROWSER } from '#app/platform/system.ts'
import { nameOf, type Route } from '#app/routes/route.ts'
import { TrueSheet, type TrueSheetHandle } from '#app/ui/sheets/true-sheet.tsx'
import { useColorTheme } from '#app/ui/theme/color-theme.ts'
import { OptionsHeader } from './screen-options.tsx'

/** Shows a page of a stack in a sheet, in the browser. */
function RouteSheet({ sheet, children }: { sheet: NonNullable<Route['sheet']>; children: ReactNode }) {
  const navigation = useNavigation()
  const route = useRoute()
  const { background } = useColorTheme()
  // With the changes that the page itself has made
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
        // A page with unsaved changes asks before it closes, and must stay if the user declines
        if (options.gestureEnabled === false) ref.current?.present()
        navigation.goBack()
      }}
    >
      {children}
    </TrueSheet>
  )
}

/** Returns the page itself, or the page in a sheet on platforms whose stack can't show sheets. */
export const inSheet = <Props extends object>(
  { sheet }: Route,
  Page: ComponentType<Props>,
): ComponentType<Props> =>
  sheet && DRAWN_BY_BROWSER
    ? (props) => (
        <RouteSheet sheet={sheet}>
          <Page {...props} />
        </RouteSheet>
      )
    : Page
