import { medianOf } from './measure.ts'

/** What works with the library opens it at once, so it only loads when it is measured. */
export { db } from '#app/database/handles.ts'
export { setLinkingMode } from '#app/database/linking-mode.ts'
export { getEntryBook } from '#app/database/library/entry-books.ts'
export { getBooksByUuids } from '#app/database/library/library-entries.ts'
export { getLibraryBookIndex } from '#app/database/library/library-index.ts'
export { searchLibraryBookIndex } from '#app/database/library/search.ts'
export { migrateDatabase } from '#app/database/migrate.ts'
export { getPreference } from '#app/database/preferences.ts'
export { fillLibrary, openLibrary } from '../test/library.ts'

/** Of one run, in milliseconds. The page's clock is too coarse for less than a hundred. */
export const medianOfHundreds = async (run: () => Promise<unknown>) =>
  (await medianOf(10, async () => {
    for (let time = 0; time < 100; time++) await run()
  })) / 100
