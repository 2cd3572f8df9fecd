import { RootIndex } from './landing.tsx'
import type { Routes } from './route.ts'

const mediaForward = () => import('./media/media-forward.tsx')
const bookEdit = () => import('#app/features/metadata/screens/edit-screens.tsx')
const forwarders = () => import('./forwarders.tsx')

const sheet = { sheet: [1] }
const titledSheet = { ...sheet, headerShown: true }
const playerSheet = { sheet: 'content' } as const
/** The page below stays visible, and the page animates its own entrance. */
const over = { transparent: true, animated: false }

/** The pages above the tabs, in the order of the root stack. By default a page covers everything and has no header. */
export const rootRoutes: Routes = {
  'podcast-settings/[uuid]': {
    title: 'Podcast Settings',
    backTitle: 'Back',
    headerShown: true,
    load: async () => (await import('#app/features/podcasts/settings-screens.tsx')).PodcastSettingsScreen,
  },
  'read/[uuid]': { animated: false, swipeBack: false, load: async () => (await mediaForward()).ReadRedirect },
  'media/[uuid]': { ...over, load: async () => (await import('./media/media-screen.tsx')).MediaScreen },
  'listen/[uuid]': { ...over, load: async () => (await mediaForward()).ListenRedirect },
  'player-music': {
    ...playerSheet,
    title: 'Music',
    load: async () => (await import('./media/music-sheet.tsx')).MusicSheet,
  },
  'player-history': {
    ...playerSheet,
    title: 'History',
    load: async () => (await import('./media/history-sheet.tsx')).ListenHistorySheet,
  },
  'player-media-info': {
    ...playerSheet,
    title: 'Media Info',
    load: async () => (await import('./media/media-info-sheet.tsx')).MediaInfoSheet,
  },
  'custom-theme/index': {
    ...sheet,
    load: async () => (await import('#app/features/appearance/theme-list-screen.tsx')).CustomThemeListScreen,
  },
  'custom-theme/new': {
    ...sheet,
    title: 'New theme',
    load: async () => (await import('#app/features/appearance/theme-editor.tsx')).NewCustomThemeScreen,
  },
  'custom-theme/[name]': {
    ...sheet,
    title: 'Edit theme',
    load: async () => (await import('#app/features/appearance/theme-editor.tsx')).EditCustomThemeScreen,
  },
  'custom-fonts': {
    ...sheet,
    load: async () => (await import('#app/features/appearance/custom-fonts-screen.tsx')).CustomFontListScreen,
  },
  'book-link/[uuid]': {
    of: 'book',
    ...titledSheet,
    load: async () =>
      (await import('#app/features/linking/screens/link-picker-screen.tsx')).BookLinkPickerScreen,
  },
  'bookorbit-request-search/[uuid]': {
    ...titledSheet,
    load: async () =>
      (await import('#app/services/bookorbit/requests/screens/search-screen.tsx'))
        .BookOrbitRequestSearchScreen,
  },
  'readaloud-create/[uuid]': {
    of: 'book',
    ...titledSheet,
    load: async () => (await import('#app/features/readalouds/create-screen.tsx')).ReadaloudCreateScreen,
  },
  'character-voices/[uuid]': {
    of: 'book',
    ...titledSheet,
    load: async () =>
      (await import('#app/features/narration/screens/character-voices-screen.tsx')).CharacterVoicesScreen,
  },
  'reading-match/[uuid]': {
    of: 'book',
    ...titledSheet,
    load: async () =>
      (await import('#app/features/reading-accounts/screens/match-screen.tsx')).ReadingMatchScreen,
  },
  // A stack of its own
  'book-edit/[uuid]': {
    of: 'book',
    ...sheet,
    load: async () => (await import('./layouts/book-edit-layout.tsx')).BookEditLayout,
  },
  'finish-book/[uuid]': {
    of: 'book',
    ...titledSheet,
    load: async () =>
      (await import('#app/features/reading-accounts/screens/finish-book-screen.tsx')).FinishBookScreen,
  },
  'delete-account': {
    ...sheet,
    load: async () =>
      (await import('#app/services/lectern-cloud/delete-account-screen.tsx')).DeleteAccountScreen,
  },
  'app-icon': {
    ...sheet,
    load: async () => (await import('#app/features/appearance/app-icon-screen.tsx')).AppIconScreen,
  },
  log: {
    ...sheet,
    load: async () => (await import('#app/features/diagnostics/screens/log-screen.tsx')).LogScreen,
  },
  'royal-road-page': {
    ...titledSheet,
    title: 'Royal Road',
    load: async () => (await import('#app/services/royal-road/screens/page-screen.tsx')).RoyalRoadPageScreen,
  },
  'bookorbit-sign-in': {
    ...titledSheet,
    load: async () => (await import('#app/services/bookorbit/sign-in-screen.tsx')).BookOrbitSignInScreen,
  },
  curios: {
    ...titledSheet,
    title: 'Curios',
    load: async () => (await import('#app/services/stores/curios/curios-screen.tsx')).CuriosScreen,
  },
  index: { animated: false, Screen: RootIndex },
  'add-server': { load: async () => (await forwarders()).AddServerRoute },
  'author/[uuid]': { load: async () => (await forwarders()).RootAuthorForward },
  'book/[uuid]': { load: async () => (await forwarders()).RootBookForward },
  'narrator/[uuid]': { load: async () => (await forwarders()).RootNarratorForward },
  'series/[uuid]': { load: async () => (await forwarders()).RootSeriesForward },
  'tag/[uuid]': { load: async () => (await forwarders()).RootTagForward },
  'notification.click': { load: async () => (await forwarders()).NotificationClickRedirect },
  share: { load: async () => (await import('./share.tsx')).ShareRoute },
  'import-file': { load: async () => (await import('./import-file.tsx')).ImportFileRoute },
  'plex-libraries': {
    title: 'Libraries',
    headerShown: true,
    load: async () => (await import('#app/services/plex/screens/libraries-screen.tsx')).PlexLibrariesScreen,
  },
  server: {
    headerShown: true,
    load: async () => (await import('./servers/add-server-screen.tsx')).ServerPage,
  },
}

/** The pages of a stack that opens as one. */
export const bookEditRoutes: Routes = {
  index: {
    title: 'Edit Book',
    load: async () =>
      (await import('#app/features/metadata/screens/targets-screen.tsx')).BookEditTargetsScreen,
  },
  '[copy]/index': { title: 'Edit', load: async () => (await bookEdit()).BookEditScreen },
  '[copy]/description': {
    title: 'Description',
    load: async () => (await bookEdit()).BookEditDescriptionScreen,
  },
  '[copy]/fill': { title: 'Fill from Hardcover', load: async () => (await bookEdit()).BookEditFillScreen },
}
export const plexRoutes: Routes = {
  auth: {
    title: 'Authenticate with Plex',
    load: async () => (await import('#app/services/plex/screens/auth-screen.tsx')).PlexAuthenticationScreen,
  },
  'select-user': {
    title: 'Select User',
    load: async () => (await import('#app/services/plex/screens/user-screen.tsx')).PlexUserSelectionScreen,
  },
  'select-server': {
    title: 'Servers & Libraries',
    load: async () =>
      (await import('#app/services/plex/screens/server-screen.tsx')).PlexServerSelectionScreen,
  },
  library: {
    title: 'Libraries',
    load: async () => (await import('#app/services/plex/screens/section-screens.tsx')).PlexLibraryScreen,
  },
  'library-items': {
    title: 'Audiobooks',
    load: async () => (await import('#app/services/plex/screens/section-screens.tsx')).PlexLibraryItemsScreen,
  },
  'audiobook-detail': {
    title: 'Audiobook Details',
    load: async () =>
      (await import('#app/services/plex/screens/section-screens.tsx')).PlexAudiobookDetailScreen,
  },
}
