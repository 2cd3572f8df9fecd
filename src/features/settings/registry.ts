export type SettingsAvailability = Record<
  | 'devFeatures'
  | 'narration'
  | 'readingAccounts'
  | 'labs'
  | 'devQa'
  | 'twoPageSpread'
  | 'pageCurl'
  | 'outerCover'
  | 'phone'
  | 'appIcons'
  | 'wallpaperColors',
  boolean
>
type SettingsAction = 'lecternCloud' | 'importFromDevice'
type Gate = { requires?: keyof SettingsAvailability; advanced?: true }

/** A setting or page that search can find. It has a route or an action. */
export type SettingsRegistryEntry = Gate & {
  id: string
  title: string
  keywords: readonly string[]
  /** The titles of the pages that lead to it. */
  breadcrumb: readonly string[]
  icon: string
  /** Relative to the current tab, unless it begins with a slash. */
  route?: string
  action?: SettingsAction
}

type Row = [
  id: string,
  title: string,
  page: string,
  opens: string | { action: SettingsAction },
  icon: string,
  keywords: string,
  gate?: Gate,
]

/**
 * Of equally good matches, the earlier row comes first. Pages define their own rows: this only says where to find them.
 */
// prettier-ignore
const ROWS: readonly Row[] = [
  ['books-lists-downloads', 'Books, Lists & Downloads', '', 'settings/books-lists-downloads', 'books.vertical', 'library, books, lists, downloads, linked books'],
  ['sync-notifications', 'Sync & Notifications', '', 'settings/sync-notifications', 'arrow.triangle.2.circlepath', 'sync, notifications, backup, trackers, alerts'],
  ['help-account', 'Help & Account', '', 'settings/help-account', 'person.crop.circle', 'help, account, about, support, version'],
  ['dev-qa', 'Dev and QA builds only', '', 'settings/dev-qa', 'wrench.and.screwdriver', 'dev, qa, labs, developer, debug', { requires: 'devQa' }],
  ['help', 'Help', 'Help & Account', 'settings/help', 'questionmark.circle', 'faq, guide, contact, feedback'],
  ['lectern-cloud', 'Lectern Cloud', '', { action: 'lecternCloud' }, 'cloud', 'cloud, hosted, upload, account, align'],
  ['storefronts', 'Storefronts', '', 'storefront', 'storefront', 'bookstores, books, shop, drm free, browser'],
  ['servers', 'Servers & Sources', '', 'servers', 'server.rack', 'server, source, storyteller, plex, audiobookshelf, abs, bookorbit, opds, kavita, calibre, library, connect, add server, royal road'],
  ['import-device', 'Import from this Device', '', { action: 'importFromDevice' }, 'square.and.arrow.down', 'import, file, files, epub, m4b, folder, multi-file audiobook, add book'],
  ['reading-accounts', 'Reading Trackers', 'Sync & Notifications', 'settings/reading-accounts', 'chart.bar', 'hardcover, tracker, account, reading log', { requires: 'readingAccounts' }],
  ['linked-books', 'Linked Books', 'Books, Lists & Downloads', 'settings/linked-books', 'link', 'link, duplicates, versions, copies, merge'],
  ['downloads', 'Downloads', 'Books, Lists & Downloads', 'settings/downloads', 'arrow.down.circle', 'offline, downloaded, queue, space, download limit'],
  ['lists', 'Lists', 'Books, Lists & Downloads', 'settings/list-management', 'list.bullet.rectangle', 'list, shelf, collection, to be read, tbr'],
  ['reading-listening', 'Reading & Listening', '', 'settings/reading-listening', 'book', 'reading, listening, books, audiobooks, formats'],
  ['reading', 'Reading', 'Reading & Listening', 'settings/typography', 'textformat.size', 'reader, typography, ebook, font, text'],
  ['listening', 'Listening', 'Reading & Listening', 'settings/playback', 'waveform', 'playback, player, audio, audiobook'],
  ['podcasts', 'Podcasts', 'Reading & Listening', 'settings/podcasts', 'mic.fill', 'podcast, episodes, shows'],
  ['narration', 'Narration', 'Reading & Listening', 'settings/narration', 'text.bubble', 'tts, text to speech, read aloud, voice, character voices, dialogue, pronunciation', { requires: 'narration' }],
  ['appearance', 'Appearance', '', 'settings/appearance', 'paintpalette', 'theme, color, colour, dark, light, look'],
  ['home-navigation', 'Home & Navigation', 'Appearance', 'settings/reading-home', 'house', 'home screen, shelves, tabs'],
  ['notifications', 'Notifications', 'Sync & Notifications', 'settings/notifications', 'bell', 'alerts, reminders, follow, notify me about new books'],
  ['sync-network', 'Sync & Network', 'Sync & Notifications', 'settings/sync-network', 'antenna.radiowaves.left.and.right', 'wifi, wi-fi, cellular, streaming, progress, icloud'],
  ['backup', 'Backup & Restore', 'Sync & Notifications', 'settings/server-backup', 'externaldrive', 'restore, export, archive, icloud'],
  ['about', 'About Lectern Voduro', 'Help & Account', 'settings/about', 'info.circle', 'version, build, commit, privacy'],
  ['support', 'Support Lectern Voduro', 'Help & Account', 'settings/support', 'heart', 'tip, donate, thanks'],
  ['lectern-labs', 'Lectern Labs', 'Dev and QA builds only', 'settings/lectern-labs', 'flask', 'experiments, beta, patreon, royal road, music, recaps', { requires: 'labs' }],
  ['curios', 'Curios', 'Lectern Labs', '/curios', 'storefront', 'store, shop, purchases', { requires: 'labs' }],
  ['recap-bench', 'Recap bench', 'Lectern Labs', 'settings/recap-bench', 'text.badge.checkmark', 'recap, benchmark, model', { requires: 'labs' }],
  ['diagnostics', 'Diagnostics', 'Help & Account', 'settings/diagnostics', 'stethoscope', 'troubleshoot, logs, debug, memory', { advanced: true }],
  ['developer', 'Developer', 'Dev and QA builds only', 'settings/developer', 'hammer', 'debug, seed, reset, test', { requires: 'devFeatures' }],
  ['getting-started', 'Getting Started', 'Help', 'settings/getting-started', 'questionmark.circle', 'guide, tutorial, introduction, tips, how to'],
  ['request-feature', 'Request a feature', 'Help', 'settings/help', 'envelope', 'idea, suggestion, feedback, email'],
  ['report-bug', 'Report a bug', 'Help', 'settings/report-bug', 'ladybug', 'problem, issue, crash, feedback'],
  ['discord', 'Discord', 'Help', 'settings/help', 'bubble.left.and.bubble.right', 'community, chat, forum'],
  ['add-server', 'Add a Server', 'Servers & Sources', 'servers', 'plus.circle', 'new server, connect, sign in, login'],
  ['linked-suggestions', 'Suggestions', 'Linked Books', 'settings/linked-suggestions', 'link.badge.plus', 'matches, duplicates, link'],
  ['linked-groups', 'Combine Versions', 'Linked Books', 'settings/linked-books', 'arrow.triangle.merge', 'merge, copies, groups, link'],
  ['linked-ask-before-unlinking', 'Ask Before Unlinking', 'Linked Books', 'settings/linked-books', 'questionmark.circle', "unlink, remove, confirm, don't remind me, prompt"],
  ['linked-ignored', 'Ignored Pairs', 'Linked Books', 'settings/linked-ignored', 'nosign', 'declined, keep apart, not the same'],
  ['downloads-storage', 'Storage', 'Downloads', 'settings/downloads-storage', 'externaldrive', 'space, disk, limit, usage, size'],
  ['library-cleanup', 'Clean up library data', 'Downloads', 'settings/downloads-storage', 'trash', 'cleanup, free space, leftovers', { advanced: true }],
  ['cover-cache', 'Cover Cache', 'Downloads', 'settings/downloads-storage', 'photo', 'artwork, images, clear cache', { advanced: true }],
  ['auto-delete', 'Auto-Delete', 'Downloads', 'settings/auto-delete', 'trash', 'remove, finished, completed, free space'],
  ['new-list', 'New List', 'Lists', 'settings/list-management', 'text.badge.plus', 'create list, shelf, collection'],
  ['font-family', 'Font Family', 'Reading', 'settings/typography', 'textformat', 'typeface, serif, literata, dyslexic, opendyslexic'],
  ['custom-fonts', 'Manage Custom Fonts', 'Reading', '/custom-fonts', 'textformat', 'add font, typeface, ttf, otf'],
  ['font-scaling', 'Text Size', 'Reading', 'settings/typography', 'textformat.size', 'font size, scale, bigger, smaller, zoom'],
  ['line-height', 'Line Height', 'Reading', 'settings/typography', 'text.justify.leading', 'spacing, leading, lines', { advanced: true }],
  ['text-alignment', 'Text Alignment', 'Reading', 'settings/typography', 'text.justify.leading', 'justify, left, ragged'],
  ['margins', 'Margins', 'Reading', 'settings/typography', 'square.resize', 'padding, top, bottom, edges', { advanced: true }],
  ['two-page-spread', 'Two-Page Spread', 'Reading', 'settings/typography', 'book', 'two page, columns, spread, landscape', { requires: 'twoPageSpread', advanced: true }],
  ['readaloud-color', 'Readaloud Color', 'Appearance', 'settings/appearance', 'paintbrush.fill', 'highlight, colour, sentence', { advanced: true }],
  ['page-color', 'Page Color', 'Reading', 'settings/typography', 'paintpalette', 'background, colour, sepia, paper, dark, light', { advanced: true }],
  ['outer-cover', 'Cover on the outer screen', 'Reading', 'settings/typography', 'book.closed', 'duo, outer screen, cover, outside, camera', { requires: 'outerCover' }],
  ['page-curl', 'Page curl', 'Reading', 'settings/typography', 'book.pages', 'page turn, animation, swipe, turning pages', { requires: 'pageCurl' }],
  ['narration-mode', 'Narration Mode', 'Reading', 'settings/typography', 'waveform', 'follow audio, readaloud, highlight'],
  ['zen-mode', 'Zen Mode', 'Reading', 'settings/typography', 'leaf.fill', 'focus, page number, distraction', { advanced: true }],
  ['keep-awake', 'Keep Screen Awake', 'Reading', 'settings/typography', 'sun.max', 'screen on, sleep, dim, lock'],
  ['seek-bar', 'Seek Bar', 'Reading', 'settings/typography', 'slider.horizontal.3', 'slider, scrubber, progress', { advanced: true }],
  ['menu-hints', 'Show Menu Hints', 'Reading', 'settings/typography', 'text.cursor', 'labels, selection, icons', { advanced: true }],
  ['speed', 'Speed & Audio', 'Listening', 'settings/playback', 'gauge.with.needle', 'playback speed, rate, faster, slower, voice boost'],
  ['skip-intervals', 'Skip Intervals', 'Listening', 'settings/playback', 'goforward.30', 'forward, back, jump, seconds'],
  ['auto-rewind', 'Automatic Rewind', 'Listening', 'settings/playback', 'gobackward.15', 'resume, pause, interruption', { advanced: true }],
  ['linked-readalong', 'Immersive Mode', 'Listening', 'settings/playback', 'text.book.closed', 'auto readaloud, immersive, readaloud, read along, speech model, linked, sync, highlight, ebook and audiobook, follow along', { advanced: true }],
  ['fennow-mode', 'Fennow Mode', 'Listening', 'settings/playback', 'headphones', 'player, controls, listening', { advanced: true }],
  ['podcast-auto-download', 'New Episodes', 'Podcasts', 'settings/podcasts', 'arrow.down.circle', 'podcast, auto download, episodes'],
  ['narration-voice', 'Voice', 'Narration', 'settings/narration', 'waveform.badge.mic', 'apple voices, engine, kokoro, supertonic, piper, pocket tts, models', { requires: 'narration' }],
  ['narration-voice-picker', 'Narration Voice', 'Narration', 'settings/narration-voice', 'waveform.badge.mic', 'choose voice, speaker, tts, language', { requires: 'narration' }],
  ['narration-text-cleanup', 'Text Cleanup', 'Narration', 'settings/narration', 'text.badge.checkmark', 'symbols, separators', { requires: 'narration', advanced: true }],
  ['dark-mode', 'Dark Mode', 'Appearance', 'settings/appearance', 'moon.fill', 'night, light, system, device'],
  ['accent-color', 'Accent Color', 'Appearance', 'settings/appearance', 'paintbrush.fill', 'tint, colour, primary'],
  ['themes', 'Light & Dark Themes', 'Appearance', 'settings/appearance', 'paintpalette', 'day, night, true black, crisp white, oled'],
  ['custom-themes', 'Manage Custom Themes', 'Appearance', '/custom-theme', 'paintpalette', 'create, edit, colors, colours'],
  ['wallpaper-colors', 'Use Wallpaper Colors', 'Appearance', 'settings/appearance', 'photo', 'material you, dynamic, colours, android', { requires: 'wallpaperColors' }],
  ['app-icon', 'App Icon', 'Appearance', '/app-icon', 'app.badge', 'logo, launcher, favicon', { requires: 'appIcons' }],
  ['welcome-card', 'Show Home Welcome Card', 'Appearance', 'settings/reading-home', 'rectangle.topthird.inset.filled', 'greeting, banner, home'],
  ['home-layout', 'Home Layout', 'Appearance', 'settings/reading-home', 'rectangle.3.group', 'posters, bookshelf, center stage', { advanced: true }],
  ['shelf-order', 'Shelf Order', 'Appearance', 'settings/home-shelf-order', 'line.3.horizontal.decrease.circle', 'shelves, reorder, hide, home'],
  ['book-cards', 'Book Detail Cards', 'Appearance', 'settings/book-cards', 'rectangle.grid.2x2', 'metadata, details, reorder, hide, customize'],
  ['startup', 'Start App On', 'Appearance', 'settings/reading-home', 'house', 'launch, startup, first tab, open'],
  ['opening-books', 'Opening Books', 'Reading & Listening', 'settings/reading-listening', 'hand.tap', 'open downloaded books on tap, readaloud'],
  ['daily-goal', 'Daily Goal', 'Reading & Listening', 'settings/reading-listening', 'target', 'minutes, streak, target, stats'],
  ['tab-bar', 'Tab Bar', 'Appearance', 'settings/tab-bar', 'square.grid.2x2', 'tabs, navigation, reorder, hide'],
  ['reduce-haptics', 'Reduce Haptics', 'Appearance', 'settings/reading-home', 'iphone.radiowaves.left.and.right', 'vibration, taps, feedback', { requires: 'phone', advanced: true }],
  ['new-book-alerts', 'New Books', 'Notifications', 'settings/notifications', 'books.vertical', 'alerts, notify, follow, author'],
  ['reading-reminder', 'Daily Reading Reminder', 'Notifications', 'settings/notifications', 'clock', 'remind, alarm, time, habit'],
  ['sync-now', 'Sync Now', 'Sync & Network', 'settings/sync-network', 'arrow.triangle.2.circlepath', 'refresh, update, reload'],
  ['auto-sync', 'Auto-Sync on Home', 'Sync & Network', 'settings/sync-network', 'arrow.triangle.2.circlepath', 'automatic, refresh, background', { advanced: true }],
  ['wifi-only', 'Wi-Fi Only Downloads', 'Sync & Network', 'settings/sync-network', 'wifi', 'wifi, cellular, mobile data, wi-fi only sync'],
  ['concurrent-downloads', 'Downloads at Once', 'Sync & Network', 'settings/sync-network', 'square.stack.3d.down.right', 'simultaneous, parallel, concurrent, queue', { advanced: true }],
  ['sync-devices', 'Sync Across My Devices', 'Sync & Network', 'settings/sync-network', 'arrow.triangle.2.circlepath.icloud', 'icloud, cloud, progress, other device'],
  ['create-backup', 'Back Up Now', 'Backup & Restore', 'settings/server-backup', 'externaldrive', 'create backup, export, save'],
  ['all-backups', 'All Backups', 'Backup & Restore', 'settings/backups', 'archivebox', 'history, archives, restore'],
  ['restore-backup', 'Restore from iCloud', 'Backup & Restore', 'settings/server-backup', 'icloud.and.arrow.down', 'new device, backup, cloud'],
  ['automatic-backups', 'Back Up Automatically', 'Backup & Restore', 'settings/server-backup', 'clock.arrow.circlepath', 'schedule, daily, weekly, backup'],
  ['backup-contents', 'What to Back Up', 'Backup & Restore', 'settings/backup-contents', 'list.bullet', 'categories, logins, passphrase, backup'],
  ['device-backup', 'iPhone Backup', 'What to Back Up', 'settings/backup-contents', 'iphone', 'device backup, exclude, downloads', { requires: 'phone' }],
  ['prologue-import', 'Import from Prologue', 'Backup & Restore', 'settings/prologue-import', 'square.and.arrow.down', 'migrate, plex, progress, bookmarks'],
  ['patch-notes', 'Patch Notes', 'About Lectern Voduro', 'settings/about', 'doc.text', "what's new, changelog, release notes, changes"],
  ['crash-reports', 'Send Crash Reports', 'About Lectern Voduro', 'settings/about', 'ladybug', 'privacy, sentry, analytics, telemetry'],
  ['licenses', 'Open Source Licenses', 'About Lectern Voduro', 'settings/licenses', 'doc.text', 'licences, legal, libraries, packages'],
  ['attributions', 'Attributions', 'About Lectern Voduro', 'settings/attributions', 'person.3', 'credits, thanks, acknowledgements'],
  ['footprint', 'App Footprint', 'Diagnostics', 'settings/footprint', 'gauge.medium', 'memory, storage, size, usage'],
  ['logging', 'Logging', 'Diagnostics', 'settings/logging', 'doc.text', 'logs, debug, verbose'],
]

/** Pages that aren't listed here are on the settings index. */
const PARENT_PAGES: Partial<Record<string, string>> = {
  'Lectern Labs': 'Dev and QA builds only',
  Help: 'Help & Account',
  'About Lectern Voduro': 'Help & Account',
  Diagnostics: 'Help & Account',
  'What to Back Up': 'Backup & Restore',
  'Linked Books': 'Books, Lists & Downloads',
  Downloads: 'Books, Lists & Downloads',
  Lists: 'Books, Lists & Downloads',
  Reading: 'Reading & Listening',
  Listening: 'Reading & Listening',
  Podcasts: 'Reading & Listening',
  Narration: 'Reading & Listening',
  Notifications: 'Sync & Notifications',
  'Sync & Network': 'Sync & Notifications',
  'Backup & Restore': 'Sync & Notifications',
}
const pathTo = (page?: string): string[] => (page ? [...pathTo(PARENT_PAGES[page]), page] : [])

export const SETTINGS_REGISTRY: readonly SettingsRegistryEntry[] = ROWS.map(
  ([id, title, page, opens, icon, keywords, gate]) => ({
    id,
    title,
    icon,
    keywords: keywords.split(', '),
    breadcrumb: pathTo(page),
    ...(typeof opens === 'string' ? { route: opens } : opens),
    ...gate,
  }),
)
