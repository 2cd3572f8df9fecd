import { isEqual } from 'es-toolkit/predicate'
import { type EntryBook, getBook } from '#app/database/entries/entry-books.ts'
import { confirmLinks } from '#app/database/links/link-groups.ts'
import { getServerDisplayName, PROVIDER_FACTS } from '#app/database/servers/provider-facts.ts'
import { getServer } from '#app/database/servers/servers.ts'
import { loadProvider } from '#app/services/providers.ts'
import { allAdapter, type EditTargetEntry } from './all-adapter.ts'
import type { MetadataEditAdapter, Refusal } from './draft.ts'
import { localAdapter, membersOf } from './local-adapter.ts'

export type EditScope = { onDevice?: boolean; all?: boolean }

async function editableServerCopies(book: EntryBook): Promise<EditTargetEntry[]> {
  const targets: EditTargetEntry[] = []
  for (const { bookUuid, serverUuid } of membersOf(book)) {
    const copy = serverUuid && (bookUuid === book.uuid ? book : await getBook(bookUuid))
    if (!copy) continue
    const adapter = await metadataEditAdapterFor(copy)
    if ('error' in adapter) continue
    const name = getServerDisplayName(await getServer(serverUuid))
    targets.push({ name, bookUuid, adapter, original: null, loadError: null })
  }
  return targets
}

/** Without a scope, a server's book is edited on that server. */
export async function metadataEditAdapterFor(
  book: EntryBook,
  scope?: EditScope,
): Promise<MetadataEditAdapter | Refusal> {
  const adapter = await findAdapter(book, scope)
  if ('error' in adapter) return adapter
  return {
    ...adapter,
    async save(original, draft, ...rest) {
      // Automatic links are undone when the copies' details differ, but here the user corrects those of one book
      if (!isEqual(original, draft)) await confirmLinks(book.uuid)
      return adapter.save(original, draft, ...rest)
    },
  }
}

async function findAdapter(
  book: EntryBook,
  { onDevice, all }: EditScope = {},
): Promise<MetadataEditAdapter | Refusal> {
  if (all) return allAdapter(localAdapter(book), await editableServerCopies(book))
  if (!book.serverUuid || onDevice) return localAdapter(book)
  const server = await getServer(book.serverUuid)
  const provider = await loadProvider(server.provider)
  const adapter = await provider?.metadata?.adapter(server, book)
  if (!adapter) return { error: 'This server does not support editing.' }
  if ('error' in adapter) return adapter
  const sayRefusal = (cause: unknown): never => {
    if (!provider?.needsSignIn?.(cause)) throw cause
    const text = `Sign in to ${PROVIDER_FACTS[server.provider].name} again to edit.`
    throw Object.assign(new Error(text, { cause }), { status: 401 })
  }
  return {
    ...adapter,
    load: () => adapter.load().catch(sayRefusal),
    save: (...edit) => adapter.save(...edit).catch(sayRefusal),
    saveCover: (...edit) => adapter.saveCover(...edit).catch(sayRefusal),
  }
}
