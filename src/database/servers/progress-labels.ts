import type { ServerProvider } from '#app/database/schema.ts'

/** The sources that keep a reading place, by the name under which notices and the history show them. */
export const PROGRESS_SYNC_LABELS: Partial<Record<ServerProvider, string>> = {
  storyteller_manual: 'Storyteller',
  audiobookshelf_manual: 'Audiobookshelf',
  plex_manual: 'Plex',
  bookorbit_manual: 'BookOrbit',
}
