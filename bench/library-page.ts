import { medianOf } from './measure.ts'

/** Loaded only when it is measured, because these modules open the library at once. */
export { db } from '#app/database/handles.ts'
export { setLinkingMode } from '#app/database/links/linking-mode.ts'
export { getEntryBook } from '#app/database/entries/entry-books.ts'
export { getBooksByUuids } from '#app/database/entries/library-entries.ts'
export { getLibraryBookIndex } from '#app/database/entries/library-index.ts'
export { searchLibraryBookIndex } from '#app/database/entries/search.ts'
export { insertRows } from '#app/database/insert-rows.ts'
export { migrateDatabase } from '#app/database/migrations/migrate.ts'
export { getPreference } from '#app/database/preferences.ts'
export { deleteServer } from '#app/database/servers/servers.ts'
export { runAutoLinkPass } from '#app/features/linking/matching/pass-scheduling.ts'
export { fillWithCopies } from './linking-page.ts'
export { fillLibrary, openLibrary, uuidOf } from '../test/library.ts'

/**
 * Returns the time of one run in milliseconds. Measures a hundred at a time, because the page's clock is too coarse.
 */
export const medianOfHundreds = async (run: () => Promise<unknown>) =>
  (await medianOf(10, async () => {
    for (let time = 0; time < 100; time++) await run()
  })) / 100
