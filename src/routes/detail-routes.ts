import type { Routes } from './route.ts'

/** Every tab has its own copy of these routes, so that a page opens in the current tab. */
export const detailRoutes: Routes = {
  'book/[uuid]': { title: '', load: async () => (await import('./book/book-screen.tsx')).BookDetailsRoute },
  'browse/authors': {
    largeTitle: true,
    load: async () => (await import('./library/authors-screen.tsx')).BrowseAuthorsScreen,
  },
  'browse/lists': {
    largeTitle: true,
    wide: true,
    load: async () => (await import('./lists/lists-screen.tsx')).BrowseLists,
  },
  'browse/stats': {
    largeTitle: true,
    load: async () => (await import('./library/stats/stats-screen.tsx')).BrowseStats,
  },
  'browse/library': {
    largeTitle: true,
    load: async () => (await import('./library/library-hub.tsx')).BrowseLibraryScreen,
  },
  'author/[uuid]': { load: async () => (await import('./browse/creator-screens.tsx')).AuthorScreen },
  'narrator/[uuid]': { load: async () => (await import('./browse/creator-screens.tsx')).NarratorScreen },
  'series/[uuid]': { load: async () => (await import('./browse/series-screen.tsx')).SeriesScreen },
  'universe/[uuid]': {
    largeTitle: true,
    load: async () => (await import('./browse/universe-screen.tsx')).UniverseScreen,
  },
  'list/[uuid]': {
    largeTitle: true,
    wide: true,
    load: async () => (await import('./lists/list-screen.tsx')).ListScreen,
  },
  'tag/[uuid]': {
    largeTitle: true,
    wide: true,
    load: async () => (await import('./browse/tag-screen.tsx')).TagScreen,
  },
  'settings/index': {
    title: 'Settings',
    largeTitle: true,
    load: async () => (await import('./settings/settings-screen.tsx')).Settings,
  },
  'settings/playback': {
    title: 'Listening',
    load: async () => (await import('#app/features/player/playback-settings-screen.tsx')).PlaybackSettings,
  },
  'settings/podcasts': {
    title: 'Podcasts',
    load: async () => (await import('#app/features/podcasts/settings-screens.tsx')).PodcastsSettings,
  },
  'settings/narration': {
    title: 'Narration',
    load: async () => (await import('#app/features/narration/screens/settings-screen.tsx')).NarrationSettings,
  },
  'settings/appearance': {
    title: 'Appearance',
    load: async () => (await import('./settings/appearance-screen.tsx')).AppearanceSettings,
  },
  'settings/books-lists-downloads': {
    title: 'Books, Lists & Downloads',
    load: async () => (await import('./settings/hub-screens.tsx')).BooksListsDownloadsSettings,
  },
  'settings/sync-notifications': {
    title: 'Sync & Notifications',
    load: async () => (await import('./settings/hub-screens.tsx')).SyncNotificationsSettings,
  },
  'settings/help-account': {
    title: 'Help & Account',
    load: async () => (await import('./settings/about/help-screens.tsx')).HelpAccountSettings,
  },
  'settings/dev-qa': {
    title: 'Dev and QA builds only',
    load: async () => (await import('#app/features/developer/screens/dev-qa-screen.tsx')).DevQaSettings,
  },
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
  'settings/getting-started': {
    title: 'Getting Started',
    load: async () => (await import('./settings/about/getting-started-screen.tsx')).GettingStartedScreen,
  },
  'settings/auto-delete': {
    title: 'Auto-Delete',
    load: async () =>
      (await import('#app/features/downloads/screens/auto-delete-screen.tsx')).AutoDeleteSettings,
  },
  'settings/reading-home': {
    title: 'Home & Navigation',
    load: async () => (await import('./settings/home-navigation.tsx')).HomeNavigationSettings,
  },
  'settings/reading-listening': {
    title: 'Reading & Listening',
    load: async () => (await import('./settings/hub-screens.tsx')).ReadingListeningSettings,
  },
  'settings/list-management/index': {
    title: 'List Management',
    load: async () => (await import('./lists/management-screen.tsx')).ListManagementSettings,
  },
  'settings/list-management/[uuid]': {
    title: 'List',
    load: async () => (await import('./lists/settings-screen.tsx')).ListSettingsScreen,
  },
  'settings/home-shelf-order': {
    title: 'Shelf Order',
    load: async () => (await import('./home/shelf-order-screen.tsx')).HomeShelfOrderSettings,
  },
  'settings/book-cards': {
    title: 'Book Detail Cards',
    load: async () => (await import('./settings/book-cards-screen.tsx')).BookMetadataCardOrderScreen,
  },
  'settings/tab-bar': {
    title: 'Tab Bar',
    load: async () => (await import('./settings/tab-bar-screen.tsx')).TabBarSettings,
  },
  'settings/sync-network': {
    title: 'Sync & Network',
    load: async () => (await import('./settings/sync-network-screen.tsx')).SyncNetworkSettings,
  },
  'settings/reading-accounts/index': {
    title: 'Reading Accounts',
    load: async () =>
      (await import('#app/features/reading-accounts/screens/accounts-section.tsx')).ReadingAccountsSettings,
  },
  'settings/reading-accounts/[uuid]': {
    title: 'Account',
    load: async () =>
      (await import('#app/features/reading-accounts/screens/account-screen.tsx')).ReadingAccountSettings,
  },
  'settings/lectern-cloud': {
    title: 'Lectern Cloud',
    load: async () => (await import('./settings/about/cloud-preview-screen.tsx')).LecternCloudSettingsScreen,
  },
  'settings/lectern-labs': {
    title: 'Lectern Labs',
    load: async () => (await import('./settings/about/labs-screen.tsx')).LecternLabsSettings,
  },
  'settings/developer': {
    title: 'Developer',
    load: async () =>
      (await import('#app/features/developer/screens/developer-screen.tsx')).DeveloperSettings,
  },
  'settings/logging': {
    title: 'Logging',
    load: async () =>
      (await import('#app/features/diagnostics/screens/diagnostics-screens.tsx')).LoggingSettings,
  },
  'settings/help': {
    title: 'Help',
    load: async () => (await import('./settings/about/help-screens.tsx')).HelpSettings,
  },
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
  'settings/about': {
    title: 'About',
    load: async () => (await import('./settings/about/about-screen.tsx')).AboutSettings,
  },
  'settings/support': {
    title: 'Support Lectern Voduro',
    load: async () => (await import('./settings/about/support-screen.tsx')).SupportSettings,
  },
  'settings/backups': {
    title: 'All Backups',
    load: async () => (await import('#app/features/backup/screens/backup-pages.tsx')).BackupListScreen,
  },
  'settings/backup-detail': {
    title: 'Backup',
    load: async () => (await import('#app/features/backup/screens/backup-pages.tsx')).BackupDetailScreen,
  },
  'settings/backup-contents': {
    title: 'What to Back Up',
    load: async () => (await import('#app/features/backup/screens/backup-pages.tsx')).BackupContentsScreen,
  },
  server: {
    title: 'Add Storyteller server',
    backTitle: 'Sources',
    load: async () => (await import('./servers/add-server-screen.tsx')).ServerPage,
  },
  'source/[uuid]': {
    largeTitle: true,
    wide: true,
    load: async () => (await import('./browse/source-screen.tsx')).SourceHomeScreen,
  },
  'server-detail/[uuid]': {
    title: 'Server',
    largeTitle: true,
    load: async () => (await import('./servers/detail/detail-screen.tsx')).ServerDetailScreen,
  },
  'server-signin/[uuid]': {
    title: 'Sign In',
    load: async () => (await import('./servers/sign-in-screen.tsx')).ServerSignInScreen,
  },
  'server-merge/[uuid]/index': {
    of: 'server',
    title: 'Align & Merge',
    load: async () => (await import('#app/features/readalouds/merge/picker-screen.tsx')).ServerMergeScreen,
  },
  'server-merge/[uuid]/status': {
    of: 'server',
    title: 'Merge status',
    load: async () => (await import('#app/features/readalouds/merge/status-screen.tsx')).MergeStatusScreen,
  },
  servers: {
    title: 'Servers & Sources',
    largeTitle: true,
    load: async () => (await import('./servers/servers-screen.tsx')).ServersPage,
  },
  'local-library': {
    title: 'Local Library',
    largeTitle: true,
    load: async () => (await import('./library/local-library-screen.tsx')).LocalLibraryScreen,
  },
  'upload-align': {
    title: 'Upload & Align',
    load: async () => (await import('#app/services/lectern-cloud/upload-align-screen.tsx')).UploadAlignScreen,
  },
  'lectern-cloud': {
    title: 'Lectern Cloud',
    load: async () =>
      (await import('#app/services/lectern-cloud/lectern-cloud-screen.tsx')).LecternCloudScreen,
  },
  'opds-catalog/[uuid]': {
    title: 'Catalog',
    load: async () => (await import('#app/services/opds/screens/catalog-screen.tsx')).OpdsCatalogScreen,
  },
  'abs-library/[uuid]': {
    of: 'server',
    title: 'Library',
    load: async () =>
      (await import('#app/services/audiobookshelf/screens/library-screen.tsx')).AbsLibraryScreen,
  },
  'plex-library/[uuid]': {
    of: 'server',
    title: 'Library',
    load: async () => (await import('#app/services/plex/screens/browse-screen.tsx')).PlexBrowseScreen,
  },
  'server-books/[uuid]': {
    title: 'Books',
    load: async () => (await import('./servers/server-books-screen.tsx')).ServerBooksScreen,
  },
  'bookorbit-requests/[uuid]': {
    of: 'server',
    title: 'Requests',
    largeTitle: true,
    load: async () =>
      (await import('#app/services/bookorbit/requests/screens/my-requests-screen.tsx'))
        .BookOrbitRequestsScreen,
  },
  'bookorbit-requests-admin/[uuid]': {
    of: 'server',
    title: 'Manage Requests',
    largeTitle: true,
    load: async () =>
      (await import('#app/services/bookorbit/requests/screens/admin-screen.tsx'))
        .BookOrbitRequestsAdminScreen,
  },
  'bookorbit-request/[uuid]': {
    of: 'server',
    title: 'Request',
    load: async () =>
      (await import('#app/services/bookorbit/requests/screens/detail-screen.tsx'))
        .BookOrbitRequestDetailScreen,
  },
  'bookorbit-request-releases/[uuid]': {
    of: 'server',
    title: 'Search Sources',
    load: async () =>
      (await import('#app/services/bookorbit/requests/screens/release-screen.tsx'))
        .BookOrbitReleasePickerScreen,
  },
  'bookorbit-request-match/[uuid]': {
    of: 'server',
    title: 'Already in the Library',
    load: async () =>
      (await import('#app/services/bookorbit/requests/screens/match-screen.tsx')).BookOrbitRequestMatchScreen,
  },
  'patreon-catalog/[uuid]': {
    of: 'server',
    title: 'Patreon',
    load: async () => (await import('#app/services/patreon/screens/catalog-screen.tsx')).PatreonCatalogScreen,
  },
  'patreon-login': {
    title: 'Patreon Login',
    load: async () => (await import('#app/services/patreon/screens/login-screen.tsx')).PatreonLoginScreen,
  },
  'royal-road': {
    title: 'Royal Road',
    load: async () => (await import('#app/services/royal-road/screens/follows-screen.tsx')).RoyalRoadScreen,
  },
  'royal-road-fiction/[id]': {
    title: 'Royal Road',
    load: async () =>
      (await import('#app/services/royal-road/screens/fiction-screen.tsx')).RoyalRoadFictionScreen,
  },
  'server-settings/[uuid]': {
    title: 'Server Settings',
    load: async () => (await import('./servers/detail/settings-screen.tsx')).ServerSettingsScreen,
  },
  'add-books': { load: async () => (await import('./servers/add-books-screen.tsx')).AddBooksScreen },
  'all-books': {
    title: 'All Books',
    load: async () => (await import('./library/library-hub.tsx')).AllBooksScreen,
  },
  'server-connections/[uuid]': {
    title: 'Connections',
    largeTitle: true,
    load: async () => (await import('./servers/detail/connections-screen.tsx')).ServerConnectionsScreen,
  },
  'settings/attributions': {
    title: 'Attributions',
    load: async () => (await import('./settings/about/attributions-screen.tsx')).AttributionsScreen,
  },
  'settings/licenses': {
    title: 'Open source licenses',
    load: async () => (await import('./settings/about/licenses-screen.tsx')).LicensesScreen,
  },
  'settings/narration-voice': {
    title: 'Narration Voice',
    load: async () =>
      (await import('#app/features/narration/screens/voice-picker-screen.tsx')).NarrationVoiceScreen,
  },
  'settings/notifications': {
    title: 'Notifications',
    load: async () =>
      (await import('#app/features/notifications/notifications-screen.tsx')).NotificationsSettings,
  },
  'settings/prologue-import': {
    title: 'Import from Prologue',
    load: async () => (await import('#app/features/backup/prologue/import-screen.tsx')).PrologueImportScreen,
  },
  'settings/reading-accounts/needs-match': {
    load: async () =>
      (await import('#app/features/reading-accounts/screens/needs-match-screen.tsx')).NeedsMatchScreen,
  },
  'settings/recap-bench': {
    title: 'Recap bench',
    load: async () =>
      (await import('#app/features/language-models/recap-bench/recap-bench-screen.tsx')).RecapBenchScreen,
  },
  'settings/report-bug': {
    title: 'Report a bug',
    load: async () =>
      (await import('#app/features/diagnostics/screens/report-bug-screen.tsx')).ReportBugScreen,
  },
  'settings/server-backup': {
    title: 'Backup & Restore',
    load: async () =>
      (await import('#app/features/backup/screens/backup-settings-screen.tsx')).ServerBackupSettings,
  },
  'storefront/index': {
    title: 'Storefronts',
    load: async () => (await import('#app/services/stores/screens/store-list-screen.tsx')).StorefrontScreen,
  },
  'storefront/[store]/index': {
    load: async () => (await import('#app/services/stores/screens/store-screen.tsx')).StoreCatalogScreen,
  },
  'storefront/[store]/browse': {
    load: async () =>
      (await import('#app/services/stores/screens/store-browser-screen.tsx')).StoreBrowserScreen,
  },
  'storefront/[store]/[id]': {
    load: async () =>
      (await import('#app/services/stores/screens/import-guide-screen.tsx')).StoreBookDetailScreen,
  },
}
