import { getServer } from '#app/database/servers/servers.ts'
import {
  allowLoginAt,
  loginAddressTest,
  saveCredential,
  serverSessionKey,
} from '#app/features/sources/server-credentials.ts'
import { normalizeBookOrbitUrl } from '#app/lib/addresses/bookorbit-url.ts'
import { secureStore } from '#app/platform/storage/secure-store.ts'
import { BookOrbitClient, type BookOrbitSessionStore, mutateSession } from './client.ts'
import { type BookOrbitSession, parseSession } from './records.ts'
import { fail, id, record, string } from './validators.ts'

export function bookOrbitSessionStore(serverUuid: string): BookOrbitSessionStore {
  const key = serverSessionKey(serverUuid)
  return {
    key,
    async load() {
      const text = await secureStore.read(key)
      if (!text) return null
      const stored = record(JSON.parse(text))
      return parseSession(stored, string(stored.baseUrl), id(stored.userId))
    },
    async save(session) {
      await allowLoginAt(serverUuid, [session.baseUrl])
      await saveCredential(key, JSON.stringify(session))
    },
    clear: () => secureStore.remove(key),
  }
}

/** Returns a client that keeps its session in memory, to sign in before the server's row exists. */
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

/**
 * Returns the session for the server's current address, if its login may be sent there, or null when nothing changes.
 */
function rebasedBookOrbitSession(
  session: BookOrbitSession,
  address: string,
  isLoginAddress: (address: string) => boolean,
): BookOrbitSession | null {
  const baseUrl = normalizedOrNull(address)
  if (!baseUrl || baseUrl === session.baseUrl) return null
  return isLoginAddress(baseUrl) ? { ...session, baseUrl } : null
}

/** Returns the client of a saved server, at its current address. */
export async function bookOrbitClient(serverUuid: string): Promise<BookOrbitClient> {
  const { provider, baseUrl } = await getServer(serverUuid)
  if (provider !== 'bookorbit_manual') fail('This is not a BookOrbit connection.')
  const store = bookOrbitSessionStore(serverUuid)
  const client = new BookOrbitClient(baseUrl, store)
  const load = () => store.load().catch(() => null)
  const loaded = await load()
  if (!loaded || loaded.baseUrl === client.baseUrl) return client

  const isLoginAddress = await loginAddressTest(serverUuid)
  // Read again within the queue: otherwise this could restore a refresh token that a renewal has just used
  await mutateSession(store.key, async () => {
    const session = await load()
    const moved = session && rebasedBookOrbitSession(session, baseUrl, isLoginAddress)
    if (moved) await store.save(moved)
  })
  return client
}
