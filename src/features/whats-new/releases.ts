/** May contain **bold**, _italic_ and <u>underlined</u> text. `to` is a route of the settings registry. */
type PatchNote = string | { text: string; to: string }
export type ReleaseRecord = { version: string; date: string; notes: readonly PatchNote[] }

export const releaseNotes: { releases: readonly ReleaseRecord[]; commitRef: string } = {
  /** Newest first. */
  releases: [
    {
      version: '0.1.0',
      date: '2026-12-26',
      notes: [
        'The first release: read ebooks, listen to audiobooks, or do both at once with readalouds.',
        'Drop an EPUB or an audiobook on the window to add it to your library.',
        { text: 'Connect your own servers and download their books.', to: 'servers' },
        { text: 'Choose an accent color, or make a theme of your own.', to: 'settings/appearance' },
        { text: 'Get notified of new books, and reminded to read.', to: 'settings/notifications' },
      ],
    },
  ],
  commitRef: '',
}
