import { useNavigation } from 'expo-router'
import { useEffect, useRef, type ComponentType, type ReactNode } from 'react'
import { useColorTheme } from '#app/ui/color-theme.ts'
import { ScreenHeader } from '#app/ui/screen-header.tsx'
import { TrueSheet, type TrueSheetHandle } from '#app/ui/true-sheet.tsx'
import type { Route } from './route.ts'
import { inBrowser } from './screen-options.tsx'

/** A page of the root stack as a sheet, in the browser. */
function RouteSheet({
  sheet = [1],
  headerShown,
  title = '',
  children,
}: Pick<Route, 'sheet' | 'headerShown' | 'title'> & { children: ReactNode }) {
  const navigation = useNavigation()
  const { background } = useColorTheme()
  const ref = useRef<TrueSheetHandle>(null)
  useEffect(() => ref.current?.present(), [])
  return (
    <TrueSheet
      ref={ref}
      backgroundColor={background}
      detents={sheet === 'content' ? ['auto'] : sheet}
      grabber
      scrollable={sheet !== 'content'}
      header={headerShown && <ScreenHeader title={title} />}
      onDidDismiss={() => navigation.goBack()}
    >
      {children}
    </TrueSheet>
  )
}

/** What the route opens: the page as it is, or in a sheet where the platform doesn't make one by itself. */
export const inSheet = (route: Route, Page: ComponentType): ComponentType =>
  route.sheet && inBrowser
    ? () => (
        <RouteSheet {...route}>
          <Page />
        </RouteSheet>
      )
    : Page
