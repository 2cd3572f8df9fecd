import { type EntryBook, getBook } from '#app/database/entries/entry-books.ts'
import { getServerDisplayName, PROVIDER_FACTS } from '#app/database/servers/provider-facts.ts'
import { getServer, type Server } from '#app/database/servers/servers.ts'
import { requestAutoLinkPass } from '#app/features/linking/matching/pass-scheduling.ts'
import { askServerWhereItIs } from '#app/features/sources/health/moved-server.ts'
import { askForBook } from '#app/features/sources/moved-book.ts'
import { failureCodeOf } from '#app/lib/errors/failure-code.ts'
import { loadProvider } from '#app/services/providers.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { allAdapter, type EditTargetEntry } from './all-adapter.ts'
import type { MetadataEditAdapter, Refusal } from './draft.ts'
import { localAdapter, membersOf } from './local-adapter.ts'
import { failureOf, PartialSaveError } from './save-errors.ts'

export type EditScope = { onDevice?: boolean; all?: boolean }

async function editableServerCopies(book: EntryBook, dispatch: AppDispatch): Promise<EditTargetEntry[]> {
  const targets: EditTargetEntry[] = []
  for (const { bookUuid, serverUuid } of membersOf(book)) {
    const copy = serverUuid && (bookUuid === book.uuid ? book : await getBook(bookUuid))
    if (!copy) continue
    const adapter = await metadataEditAdapterFor(copy, dispatch)
    if ('error' in adapter) continue
    const name = getServerDisplayName(await getServer(serverUuid))
    targets.push({ name, bookUuid, adapter, original: null, loadError: null })
  }
  return targets
}

/** Without a scope, a server's book is edited on that server. */
export async function metadataEditAdapterFor(
  book: EntryBook,
  dispatch: AppDispatch,
  scope?: EditScope,
): Promise<MetadataEditAdapter | Refusal> {
  const adapter = await findAdapter(book, dispatch, scope)
  if ('error' in adapter) return adapter
  return {
    ...adapter,
    async save(original, draft, dispatcher, covers) {
      const saveTexts = (newCovers?: typeof covers) =>
        // With a corrected title, it may be a copy of another book than before
        adapter.save(original, draft, dispatcher, newCovers).finally(() => void requestAutoLinkPass())
      if (!covers || !adapter.saveCover) return saveTexts(covers)
      const saved = await saveTexts()
      await adapter.saveCover(covers, dispatcher).catch((error: unknown) => {
        if (saved === 'nothing') throw error
        const failure = failureOf(adapter, adapter.providerName, error, true)
        throw new PartialSaveError(`The cover did not save on ${failure.text}`, [failure], { cause: error })
      })
      return 'saved'
    },
  }
}

async function findAdapter(
  book: EntryBook,
  dispatch: AppDispatch,
  { onDevice, all }: EditScope = {},
): Promise<MetadataEditAdapter | Refusal> {
  if (all) return allAdapter(book.uuid, localAdapter(book), await editableServerCopies(book, dispatch))
  if (!book.serverUuid || onDevice) return localAdapter(book)
  const server = await getServer(book.serverUuid)
  const provider = await loadProvider(server.provider)
  let edited = book
  const open = async (current: Server): Promise<MetadataEditAdapter | Refusal> =>
    (await provider?.metadata?.adapter(current, edited)) ?? { error: 'This server does not support editing.' }
  const adapter = await open(server)
  if ('error' in adapter) return adapter
  const sayRefusal = (cause: unknown): never => {
    if (failureCodeOf(cause) !== 'signInNeeded') throw cause
    const text = `Sign in to ${PROVIDER_FACTS[server.provider].name} again to edit.`
    throw Object.assign(new Error(text, { cause }), { status: 401 })
  }
  let opened = { adapter, baseUrl: server.baseUrl }
  async function reopen(current: Server): Promise<void> {
    const renewed = await open(current)
    if ('error' in renewed) throw new Error(renewed.error)
    // Some save by what they have loaded
    await renewed.load()
    opened = { adapter: renewed, baseUrl: current.baseUrl }
  }
  /** Follows a server to its new address, and renews an expired token, even while the form is open. */
  async function ask<Answer>(request: (current: MetadataEditAdapter) => Promise<Answer>): Promise<Answer> {
    const send = async (current: Server) => {
      if (current.baseUrl !== opened.baseUrl) await reopen(current)
      return request(opened.adapter)
    }
    try {
      return await askServerWhereItIs(server.uuid, send, dispatch)
    } catch (error) {
      if (!provider?.askAccount || failureCodeOf(error) !== 'signInNeeded') return sayRefusal(error)
      // Also without news from the account: a sign-in may have stored a new token since the form was opened
      await provider.askAccount(server.uuid, dispatch)
      return reopen(await getServer(server.uuid))
        .then(() => request(opened.adapter))
        .catch(sayRefusal)
    }
  }
  const load = () =>
    askForBook(
      { book, server },
      async (found) => {
        if (found !== edited) {
          edited = found
          await reopen(await getServer(server.uuid))
        }
        return ask((current) => current.load())
      },
      dispatch,
    )
  /** Follows a book that was moved on its server while the form was open. */
  async function change<Answer>(request: (current: MetadataEditAdapter) => Promise<Answer>): Promise<Answer> {
    try {
      return await ask(request)
    } catch (error) {
      if (failureCodeOf(error) !== 'gone') throw error
      await load()
      return ask(request)
    }
  }
  return {
    ...adapter,
    load,
    save: (...edit) => change((current) => current.save(...edit)),
    saveCover: adapter.saveCover && ((...edit) => change((current) => current.saveCover!(...edit))),
  }
}
