import type { Routes } from './route.ts'

/** Every tab has its own copy of these, so that a page opens in the tab that the reader is in. */
export const detailRoutes: Routes = {
  'book/[uuid]': { title: '', load: async () => (await import('./book/book-screen.tsx')).BookDetailsRoute },
  'browse/authors': { largeTitle: true },
  'browse/lists': { largeTitle: true },
  'browse/stats': { largeTitle: true },
  'browse/library': { largeTitle: true },
  'author/[uuid]': { largeTitle: true },
  'narrator/[uuid]': { largeTitle: true },
  'series/[uuid]': { largeTitle: true },
  'universe/[uuid]': { largeTitle: true },
  'tag/[uuid]': { largeTitle: true },
  'settings/index': { title: 'Settings', largeTitle: true },
  'settings/playback': {
    title: 'Listening',
    load: async () => (await import('#app/features/player/playback-settings-screen.tsx')).PlaybackSettings,
  },
  'settings/podcasts': {
    title: 'Podcasts',
    load: async () => (await import('#app/features/podcasts/settings-screens.tsx')).PodcastsSettings,
  },
  'settings/narration': { title: 'Narration' },
  'settings/appearance': { title: 'Appearance' },
  'settings/books-lists-downloads': { title: 'Books, Lists & Downloads' },
  'settings/sync-notifications': { title: 'Sync & Notifications' },
  'settings/help-account': { title: 'Help & Account' },
  'settings/dev-qa': { title: 'Dev and QA builds only' },
  'settings/typography': {
    title: 'Reading',
    load: async () =>
      (await import('#app/features/reader/settings/typography-screen.tsx')).TypographySettings,
  },
  'settings/downloads': {
    title: 'Downloads',
    load: async () => (await import('#app/features/downloads/screens/downloads-screen.tsx')).DownloadSettings,
  },
  'settings/downloads-type': {
    title: 'Downloads',
    load: async () =>
      (await import('#app/features/downloads/screens/downloads-type-screen.tsx')).DownloadsTypeScreen,
  },
  'settings/downloads-storage': {
    title: 'Storage',
    load: async () =>
      (await import('#app/features/downloads/screens/storage-screen.tsx')).DownloadsStorageScreen,
  },
  'settings/footprint': {
    title: 'App Footprint',
    load: async () =>
      (await import('#app/features/diagnostics/screens/footprint-screen.tsx')).FootprintScreen,
  },
  'settings/getting-started': { title: 'Getting Started' },
  'settings/auto-delete': {
    title: 'Auto-Delete',
    load: async () =>
      (await import('#app/features/downloads/screens/auto-delete-screen.tsx')).AutoDeleteSettings,
  },
  'settings/reading-home': { title: 'Home & Navigation' },
  'settings/reading-listening': { title: 'Reading & Listening' },
  'settings/list-management/index': { title: 'List Management' },
  'settings/list-management/[uuid]': { title: 'List' },
  'settings/home-shelf-order': {
    title: 'Shelf Order',
    load: async () => (await import('./home/shelf-order-screen.tsx')).HomeShelfOrderSettings,
  },
  'settings/book-cards': { title: 'Book Detail Cards' },
  'settings/tab-bar': { title: 'Tab Bar' },
  'settings/sync-network': { title: 'Sync & Network' },
  'settings/reading-accounts/index': { title: 'Reading Accounts' },
  'settings/reading-accounts/[uuid]': { title: 'Account' },
  'settings/lectern-cloud': { title: 'Lectern Cloud' },
  'settings/lectern-labs': { title: 'Lectern Labs' },
  'settings/developer': { title: 'Developer' },
  'settings/logging': {
    title: 'Logging',
    load: async () =>
      (await import('#app/features/diagnostics/screens/diagnostics-screens.tsx')).LoggingSettings,
  },
  'settings/help': { title: 'Help' },
  'settings/linked-books': {
    title: 'Linked Books',
    load: async () =>
      (await import('#app/features/linking/screens/linked-books-screen.tsx')).LinkedBooksSettings,
  },
  'settings/linked-suggestions': {
    title: 'Suggestions',
    load: async () =>
      (await import('#app/features/linking/screens/list-screens.tsx')).LinkedSuggestionsSettings,
  },
  'settings/linked-groups': {
    title: 'Linked Books',
    load: async () => (await import('#app/features/linking/screens/list-screens.tsx')).LinkedGroupsSettings,
  },
  'settings/linked-ignored': {
    title: 'Ignored Pairs',
    load: async () => (await import('#app/features/linking/screens/list-screens.tsx')).LinkedIgnoredSettings,
  },
  'settings/diagnostics': {
    title: 'Diagnostics',
    load: async () =>
      (await import('#app/features/diagnostics/screens/diagnostics-screens.tsx')).DiagnosticsSettings,
  },
  'settings/about': { title: 'About' },
  'settings/support': { title: 'Support Lectern Voduro' },
  'settings/backups': { title: 'All Backups' },
  'settings/backup-detail': { title: 'Backup' },
  'settings/backup-contents': { title: 'What to Back Up' },
  server: {
    title: 'Add Storyteller server',
    backTitle: 'Sources',
    load: async () => (await import('./servers/add-server-screen.tsx')).ServerPage,
  },
  'source/[uuid]': { largeTitle: true },
  'server-detail/[uuid]': {
    title: 'Server',
    largeTitle: true,
    load: async () => (await import('./servers/detail/detail-screen.tsx')).ServerDetailScreen,
  },
  'server-signin/[uuid]': {
    title: 'Sign In',
    load: async () => (await import('./servers/sign-in-screen.tsx')).ServerSignInScreen,
  },
  'server-merge/[uuid]/index': { title: 'Align & Merge' },
  'server-merge/[uuid]/status': { title: 'Merge status' },
  servers: {
    title: 'Servers & Sources',
    largeTitle: true,
    load: async () => (await import('./servers/servers-screen.tsx')).ServersPage,
  },
  'local-library': { title: 'Local Library', largeTitle: true },
  'upload-align': { title: 'Upload & Align' },
  'lectern-cloud': {
    title: 'Lectern Cloud',
    load: async () =>
      (await import('#app/services/lectern-cloud/lectern-cloud-screen.tsx')).LecternCloudScreen,
  },
  'opds-catalog/[uuid]': { title: 'Catalog' },
  'abs-library/[uuid]': {
    title: 'Library',
    load: async () =>
      (await import('#app/services/audiobookshelf/screens/library-screen.tsx')).AbsLibraryScreen,
  },
  'plex-library/[uuid]': { title: 'Library' },
  'server-books/[uuid]': { title: 'Books' },
  'bookorbit-requests/[uuid]': { title: 'Requests' },
  'bookorbit-requests-admin/[uuid]': { title: 'Manage Requests' },
  'bookorbit-request/[uuid]': { title: 'Request' },
  'bookorbit-request-releases/[uuid]': { title: 'Search Sources' },
  'bookorbit-request-match/[uuid]': { title: 'Already in the Library' },
  'patreon-catalog/[uuid]': { title: 'Patreon' },
  'patreon-login': { title: 'Patreon Login' },
  'royal-road': { title: 'Royal Road' },
  'royal-road-fiction/[id]': { title: 'Royal Road' },
  'server-settings/[uuid]': {
    title: 'Server Settings',
    load: async () => (await import('./servers/detail/settings-screen.tsx')).ServerSettingsScreen,
  },
  'add-books': { load: async () => (await import('./servers/add-books-screen.tsx')).AddBooksScreen },
  'all-books': {},
  'server-connections/[uuid]': {
    title: 'Connections',
    largeTitle: true,
    load: async () => (await import('./servers/detail/connections-screen.tsx')).ServerConnectionsScreen,
  },
  'settings/attributions': {},
  'settings/licenses': {},
  'settings/narration-voice': {},
  'settings/notifications': {},
  'settings/prologue-import': {},
  'settings/reading-accounts/needs-match': {},
  'settings/recap-bench': {},
  'settings/report-bug': {
    title: 'Report a bug',
    load: async () =>
      (await import('#app/features/diagnostics/screens/report-bug-screen.tsx')).ReportBugScreen,
  },
  'settings/server-backup': {},
  'storefront/index': {},
  'storefront/[store]/index': {},
  'storefront/[store]/browse': {},
  'storefront/[store]/[id]': {},
}
