import type { ErrorBoundaryProps } from 'expo-router'
import { type ComponentType } from 'react'
import { GALLERY_ENABLED } from '#app/core/build-flags.ts'
import { whenSettled } from '#app/core/idle.ts'
import { DEFAULT_TAB_ORDER } from '#app/core/preferences/tab-model.ts'
import { lazyComponent } from '#app/ui/hooks/lazy-component.tsx'
import { detailRoutes } from './detail-routes.ts'
import { ErrorScreen } from './layouts/error-screen.tsx'
import { ownedPage } from './layouts/owned-page.tsx'
import { RootLayout } from './layouts/root-layout.tsx'
import { ModalLayout } from './layouts/root-stack.tsx'
import { inSheet } from './layouts/route-sheet.tsx'
import { stackOf } from './layouts/screen-options.tsx'
import { TabLayout } from './layouts/tab-layout.tsx'
import { tabLayouts } from './layouts/tab-stack.tsx'
import { bookEditRoutes, plexRoutes, rootRoutes } from './root-routes.ts'
import { type LoadScreen, type Route, type Routes } from './route.ts'
import { routesOfTab, tabStacks } from './tab-routes.ts'

type Module = {
  default: ComponentType
  unstable_settings?: object
  ErrorBoundary?: ComponentType<ErrorBoundaryProps>
}
type Load = () => Module

const layout = (component: ComponentType, anchor?: string): Load => {
  const module = {
    default: component,
    ErrorBoundary: ErrorScreen,
    ...(anchor && { unstable_settings: { anchor } }),
  }
  return () => module
}

/** Lazy components by their loader, so that all tabs share their detail screens. */
const lazyScreens = new Map<LoadScreen, ReturnType<typeof lazyComponent>>()
const lazyScreen = (load: LoadScreen) => {
  if (!lazyScreens.has(load)) lazyScreens.set(load, lazyComponent(load))
  return lazyScreens.get(load)!
}

/** Adds an error boundary, so that an error in one screen doesn't affect the others. */
const screen = (route: Route): Load => {
  const { load, sheet } = route
  const module = {
    // A sheet opens after its content has loaded, because that may determine its height
    default:
      load && sheet
        ? lazyComponent(async () => inSheet(route, ownedPage(route, await load())))
        : inSheet(route, ownedPage(route, load ? lazyScreen(load) : route.Screen)),
    ErrorBoundary: inSheet(route, ErrorScreen),
  }
  return () => module
}

const table: Record<string, Load> = {
  './_layout.tsx': layout(RootLayout, '(root)'),
  './+not-found.tsx': screen({ load: async () => (await import('./not-found.tsx')).NotFoundScreen }),
  './(root)/_layout.tsx': layout(ModalLayout, '(tabs)'),
  './(root)/(tabs)/_layout.tsx': layout(TabLayout, 'home'),
}
const add = (folder: string, routes: Routes) => {
  for (const [path, route] of Object.entries(routes)) table[`${folder}/${path}.tsx`] = screen(route)
}
const { 'book-edit/[uuid]': bookEdit, ...rootPages } = rootRoutes
add('./(root)', rootPages)
table['./(root)/book-edit/[uuid]/_layout.tsx'] = layout(screen(bookEdit!)().default)
add('./(root)/book-edit/[uuid]', bookEditRoutes)
table['./(root)/plex/_layout.tsx'] = layout(stackOf(plexRoutes))
add('./(root)/plex', plexRoutes)
for (const tab of DEFAULT_TAB_ORDER) {
  const { title, load } = tabStacks[tab]
  table[`./(root)/(tabs)/${tab}/_layout.tsx`] = layout(tabLayouts[tab], 'index')
  add(`./(root)/(tabs)/${tab}`, { index: { title, load }, ...routesOfTab(tab) })
}
add('.', {
  launch: {
    load: async () => (await import('#app/features/developer/screens/launch-route.tsx')).LaunchRoute,
  },
})
if (GALLERY_ENABLED)
  add('.', {
    gallery: { load: async () => (await import('#app/dev/gallery/gallery.tsx')).Gallery },
  })

/** Loads, in idle moments, the screens that nearly every visit opens. */
export async function preloadCommonScreens(): Promise<void> {
  const common = [
    tabStacks.home,
    detailRoutes['book/[uuid]'],
    rootRoutes['media/[uuid]'],
    tabStacks.library,
    detailRoutes['all-books'],
    tabStacks.settings,
  ]
  for (const route of common) {
    await whenSettled()
    // Opening the screen tries again, and reports a failure
    if (route?.load)
      await lazyScreen(route.load)
        .preload()
        .catch(() => {})
  }
}

/** The router accepts any function that loads a module by its path and has a list of all paths. */
export const routeTable = Object.assign((path: string) => table[path]!(), {
  keys: () => Object.keys(table),
  resolve: (path: string) => path,
  id: 'routes',
})
