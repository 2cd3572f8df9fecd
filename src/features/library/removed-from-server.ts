import type { LibraryEntry } from '#app/database/entries/library-entries.ts'
import { getServerDisplayName } from '#app/database/servers/provider-facts.ts'

/**
 * Returns the name of the server that no longer has this downloaded book. Null when the server has it again, as a linked
 * copy.
 */
export function removedFromServer({
  removedFromServerName: name,
  sources,
}: Pick<LibraryEntry, 'removedFromServerName' | 'sources'>): string | null {
  const isBack = sources.some(
    ({ provider, serverName }) => provider && getServerDisplayName({ provider, name: serverName }) === name,
  )
  return isBack ? null : name
}
