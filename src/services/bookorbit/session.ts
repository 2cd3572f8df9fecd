import { listServerConnections } from '#app/database/servers/connections.ts'
import { getServer } from '#app/database/servers/servers.ts'
import { saveCredential } from '#app/features/sources/server-credentials.ts'
import { normalizeBookOrbitUrl } from '#app/lib/bookorbit-url.ts'
import { secureStore } from '#app/platform/storage/secure-store.ts'
import { BookOrbitClient, type BookOrbitSessionStore, mutateSession } from './client.ts'
import { type BookOrbitSession, parseSession } from './records.ts'
import { fail, id, record, string } from './validators.ts'

export function bookOrbitSessionStore(serverUuid: string): BookOrbitSessionStore {
  const key = `server.${serverUuid}.bookorbit.session`
  return {
    key,
    async load() {
      const text = await secureStore.read(key)
      if (!text) return null
      const stored = record(JSON.parse(text))
      return parseSession(stored, string(stored.baseUrl), id(stored.userId))
    },
    save: (session) => saveCredential(key, JSON.stringify(session)),
    clear: () => secureStore.remove(key),
  }
}

/** A client that keeps its session in memory, to sign in before the server's row exists. */
export function pendingBookOrbit(address: string, key: string): BookOrbitClient {
  let held: BookOrbitSession | null = null
  const hold = async (session: BookOrbitSession | null) => {
    held = session
  }
  return new BookOrbitClient(address, { key, load: async () => held, save: hold, clear: () => hold(null) })
}

function normalizedOrNull(address: string): string | null {
  try {
    return normalizeBookOrbitUrl(address)
  } catch {
    return null
  }
}

/** A session follows its server only between addresses that the user listed for it. Null when it stays as it is. */
function rebasedBookOrbitSession(
  session: BookOrbitSession,
  address: string,
  connectionUrls: readonly string[],
): BookOrbitSession | null {
  const baseUrl = normalizedOrNull(address)
  if (!baseUrl || baseUrl === session.baseUrl) return null
  const known = connectionUrls.map(normalizedOrNull)
  return known.includes(baseUrl) && known.includes(session.baseUrl) ? { ...session, baseUrl } : null
}

/** The client of a saved server, at its current address. */
export async function bookOrbitClient(serverUuid: string): Promise<BookOrbitClient> {
  const { provider, baseUrl } = await getServer(serverUuid)
  if (provider !== 'bookorbit_manual') fail('This is not a BookOrbit connection.')
  const store = bookOrbitSessionStore(serverUuid)
  const client = new BookOrbitClient(baseUrl, store)
  const load = () => store.load().catch(() => null)
  const loaded = await load()
  if (!loaded || loaded.baseUrl === client.baseUrl) return client

  const urls = (await listServerConnections(serverUuid)).map(({ url }) => url)
  // read again in the queue, or the move could put back a refresh token that a renewal has just used up
  await mutateSession(store.key, async () => {
    const session = await load()
    const moved = session && rebasedBookOrbitSession(session, baseUrl, urls)
    if (moved) await store.save(moved)
  })
  return client
}
