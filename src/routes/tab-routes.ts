import type { TabName } from '#app/core/preferences/tab-model.ts'
import type { HeaderRightOptions } from '#app/features/navigation/header-actions.tsx'
import { detailRoutes } from './detail-routes.ts'
import type { LoadScreen, Routes } from './route.ts'

const addBooks: Routes = {
  'add-books': { ...detailRoutes['add-books']!, sheet: [0.6, 1] },
}
const homeAndSettings: Routes = {
  'shelf/[shelfKey]': { load: async () => (await import('#app/routes/home/shelf-screen.tsx')).ShelfScreen },
}

type TabStack = {
  title: string
  searchPlaceholder?: string
  headerRightOptions?: HeaderRightOptions
  indexLargeTitle?: boolean
  /** The tab's first screen. */
  load: LoadScreen
  /** Routes of this tab, which precede those of all tabs. */
  routes?: Routes
}
export const tabStacks: Record<TabName, TabStack> = {
  home: {
    title: 'Home',
    searchPlaceholder: 'Search books',
    headerRightOptions: { patreon: true, addBooks: true },
    load: async () => (await import('#app/routes/home/home-screen.tsx')).Home,
    routes: { ...homeAndSettings, ...addBooks },
  },
  library: {
    title: 'Library',
    searchPlaceholder: 'Search library',
    headerRightOptions: { addBooks: true },
    load: async () => (await import('#app/routes/library/library-hub.tsx')).LibraryHubScreen,
    routes: addBooks,
  },
  authors: {
    title: 'Authors',
    searchPlaceholder: 'Search authors',
    load: async () => (await import('#app/routes/library/authors-screen.tsx')).AuthorsScreen,
  },
  lists: {
    title: 'Lists',
    searchPlaceholder: 'Search lists',
    load: async () => (await import('#app/routes/lists/lists-screen.tsx')).ListsScreen,
    routes: { '[uuid]': detailRoutes['list/[uuid]']! },
  },
  serials: {
    title: 'Serials',
    searchPlaceholder: 'Search serials',
    load: async () => (await import('#app/routes/library/feeds/feed-tab-screen.tsx')).SerialsTab,
    headerRightOptions: { royalRoad: true },
  },
  podcasts: {
    title: 'Podcasts',
    searchPlaceholder: 'Search podcasts',
    load: async () => (await import('#app/routes/library/feeds/feed-tab-screen.tsx')).PodcastsTab,
  },
  stats: {
    title: 'Stats',
    load: async () => (await import('#app/routes/library/stats/stats-screen.tsx')).StatsScreen,
  },
  settings: {
    title: 'Settings',
    indexLargeTitle: true,
    load: detailRoutes['settings/index']!.load!,
    routes: homeAndSettings,
  },
}

/** Returns all pages of a tab except its first. Its own ones come first and take precedence over those of all tabs. */
export function routesOfTab(tab: TabName): Routes {
  const own = tabStacks[tab].routes
  return { ...own, ...detailRoutes, ...own }
}
