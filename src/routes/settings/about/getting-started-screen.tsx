import { IN_BROWSER, IS_ANDROID } from '#app/platform/system.ts'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { SettingsScreen } from '#app/ui/settings/scaffold.tsx'

const CONTROLS = IN_BROWSER
  ? "and your keyboard's media keys"
  : `${IS_ANDROID ? '' : 'CarPlay, '}and lock-screen controls`

const SECTIONS = [
  {
    header: 'Your books',
    footer:
      "A readaloud pairs a book's text with its narration. The text highlights sentence by sentence as it's read, and you can switch between reading and listening without losing your place.",
    rows: [
      {
        icon: 'book',
        title: 'Ebooks',
        body: 'EPUBs you can read with full control over fonts, spacing, and themes.',
      },
      {
        icon: 'headphones',
        title: 'Audiobooks',
        body: `Listen with speed control, chapter navigation, a sleep timer, ${CONTROLS}.`,
      },
      {
        icon: 'waveform',
        title: 'Readalouds',
        body: 'Text and narration together, kept in sync, read along while you listen.',
      },
    ],
  },
  {
    header: 'Adding books',
    footer:
      'Settings → Servers & Sources connects a library; Settings → Import from this Device adds an EPUB, an m4b, or a multi-file audiobook.',
    rows: [
      {
        icon: 'server.rack',
        title: 'Storyteller',
        body: 'Connect your self-hosted Storyteller server for ebooks, audiobooks, and readalouds.',
      },
      {
        icon: 'play.rectangle',
        title: 'Plex',
        body: 'Sign in with Plex to browse and play the audiobooks in your Plex libraries.',
      },
      {
        icon: 'hifispeaker',
        title: 'Audiobookshelf',
        body: 'Connect your Audiobookshelf server to browse and play its audiobooks.',
      },
      {
        icon: 'books.vertical',
        title: 'BookOrbit',
        body: 'Sign in to your BookOrbit server for its ebooks, audiobooks, and readalouds.',
      },
      {
        icon: 'books.vertical',
        title: 'OPDS catalogs',
        body: "Add any OPDS catalog, Calibre-Web, Calibre's content server, and others to browse and download ebooks.",
      },
      {
        icon: 'square.and.arrow.down',
        title: 'This device',
        body: 'Import files you already have. They live in your on-device library like any other book.',
      },
      {
        icon: 'folder',
        title: 'Books you already own',
        body: `DRM-free audiobooks and ebooks (m4b, mp3 folders, EPUB) import from ${IN_BROWSER ? 'your disk' : 'the Files app'}, or host your collection with Audiobookshelf, Calibre, or Calibre-Web and connect it as a source.`,
      },
    ],
  },
  {
    header: 'Good to know',
    footer:
      'Your reading progress is kept on this device. It leaves it only through the sync options in Settings → Sync & Notifications → Sync & Network, your backups, and a reading tracker that you connect.',
    rows: [
      {
        icon: 'hand.tap',
        title: IN_BROWSER ? 'Right-click a cover' : 'Long-press a cover',
        body: `Every book's actions (download, lists, status, sharing) live in its ${IN_BROWSER ? 'right-click' : 'long-press'} menu.`,
      },
      {
        icon: 'list.bullet.rectangle',
        title: 'Lists & shelves',
        body: "Organize with lists (To Be Read is one). Reorder Home's shelves in Settings → Appearance → Shelf Order.",
      },
      {
        icon: 'arrow.down.circle',
        title: 'Downloads',
        body: 'Downloaded books work fully offline. Manage space in Settings → Books, Lists & Downloads → Downloads.',
      },
      {
        icon: 'moon.zzz',
        title: 'Sleep timer',
        body: 'In the player: stop after a duration, at the end of the chapter, or at a specific time.',
      },
    ],
  },
]

export const GettingStartedScreen = () => (
  <SettingsScreen>
    {SECTIONS.map(({ rows, ...section }) => (
      <ListSection key={section.header} {...section}>
        {rows.map(({ icon, title, body }) => (
          <ListRow
            key={title}
            icon={icon}
            iconClassName="text-primary"
            title={title}
            subtitle={body}
            allowMultilineSubtitle
            className="py-3"
          />
        ))}
      </ListSection>
    ))}
  </SettingsScreen>
)
