import { getEntryBook } from '#app/database/entries/entry-books.ts'
import { setLinkingMode } from '#app/database/links/linking-mode.ts'
import { openLibrary } from './library.ts'
import { addBooks, addServer, linkBooks, type SmallBook } from './small-library.ts'

/**
 * Opens a library with linking switched on and three servers: "Den" streams audiobooks, "Shelf" doesn't, "Tales" has
 * readalouds.
 */
export async function openLibraryWithServers(): Promise<void> {
  await openLibrary()
  await addServer('Den', 'plex_manual')
  await addServer('Shelf', 'opds_manual')
  await addServer('Tales', 'storyteller_manual')
  setLinkingMode(true)
}

let entries = 0
/** Adds linked copies and returns the first as its page reads it. Their uuids end with ".0", ".1" and so on. */
export async function addEntry(...copies: SmallBook[]) {
  const entry = ++entries
  const uuids = copies.map((_, index) => `${entry}.${index}`)
  await addBooks(Object.fromEntries(copies.map((copy, index) => [uuids[index], copy])))
  if (uuids.length > 1) await linkBooks(...uuids)
  return (await getEntryBook(uuids[0]!))!
}
