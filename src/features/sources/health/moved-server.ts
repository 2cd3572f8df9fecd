import { getServer, type Server } from '#app/database/servers/servers.ts'
import { untilAborted } from '#app/lib/async/until-aborted.ts'
import { failureCodeOf } from '#app/lib/errors/failure-code.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { checkServerNow } from './connection-endpoints.ts'

/** Checks all addresses of a server that didn't answer. Returns null if it isn't found at another one. */
export async function findMovedServer(
  { uuid: serverUuid, baseUrl }: Server,
  dispatch: AppDispatch,
): Promise<Server | null> {
  await checkServerNow(serverUuid, dispatch)
  const server = await getServer(serverUuid)
  return server.baseUrl === baseUrl ? null : server
}

/**
 * Calls `ask` with the server. If no answer comes and the server has another address now, calls it once more, unless the
 * signal is aborted.
 */
export async function askServerWhereItIs<Answer>(
  serverUuid: string,
  ask: (server: Server) => Promise<Answer>,
  dispatch: AppDispatch,
  signal?: AbortSignal,
): Promise<Answer> {
  const server = await getServer(serverUuid)
  try {
    return await ask(server)
  } catch (error) {
    const mayHaveMoved = !signal?.aborted && failureCodeOf(error) === 'unreachable'
    // The check can find that the account is another one, and then waits for the end of the server's downloads
    const moved = mayHaveMoved && (await untilAborted(findMovedServer(server, dispatch), signal))
    if (!moved) throw error
    return ask(moved)
  }
}
