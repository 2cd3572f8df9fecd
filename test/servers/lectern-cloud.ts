import { randomUUID } from 'node:crypto'
import { createTokens, json, startTestServer } from './base.ts'
import { startStoryteller } from './storyteller.ts'

const inMs = (ms: number) => new Date(Date.now() + ms).toISOString()
const HOUR_MS = 3_600_000

/**
 * Starts a test server like the hosted service: its orchestrator, and in `bookhost` the Storyteller server that it
 * assigns.
 */
export async function startLecternCloud() {
  const bookhost = await startStoryteller()
  const accessTokens = createTokens('access')
  const refreshTokens = createTokens('refresh')
  const account = {
    /** Only "active" has a book server. */
    status: 'active',
    userUuid: null as string | null,
    accessTokenLifeMs: HOUR_MS,
    bookhostTokenLifeMs: 48 * HOUR_MS,
  }

  const refused = json({ code: 'unauthorized', message: 'Session expired' }, 401)
  const session = () => ({
    refreshToken: refreshTokens.issue(),
    accessToken: accessTokens.issue(),
    accessTokenExpiresAt: inMs(account.accessTokenLifeMs),
  })
  const grant = () => ({
    url: bookhost.url,
    username: bookhost.username,
    hostSlug: 'host-1',
    token: bookhost.tokens.issue(),
    tokenExpiresAt: inMs(account.bookhostTokenLifeMs),
  })

  const orchestrator = await startTestServer({
    'POST /v2/mobile/bootstrap': ({ headers }) => {
      const createdUser = !account.userUuid
      account.userUuid ??= randomUUID()
      return json({
        status: account.status,
        session: session(),
        bookhost: account.status === 'active' ? grant() : undefined,
        lecternUserUuid: account.userUuid,
        createdUser,
        correlationId: headers['x-correlation-id'],
      })
    },
    'POST /v2/mobile/session/refresh': (request) => {
      const { refreshToken } = request.json<{ refreshToken: string }>()
      if (!refreshTokens.accepts(refreshToken)) return refused
      refreshTokens.expire(refreshToken)
      return json({ session: session() })
    },
    'GET /v2/mobile/session': ({ bearer }) =>
      accessTokens.accepts(bearer) ? json({ status: account.status }) : refused,
    'POST /v2/mobile/bookhost/token': ({ bearer }) =>
      accessTokens.accepts(bearer) ? json({ bookhost: grant() }) : refused,
    'POST /v2/mobile/account/delete': ({ bearer }) => {
      if (!accessTokens.accepts(bearer)) return json({ deleted: false, booksDeleted: 0 })
      const booksDeleted = bookhost.books.size
      bookhost.books.clear()
      for (const tokens of [accessTokens, refreshTokens, bookhost.tokens]) tokens.expire()
      account.userUuid = null
      return json({ deleted: true, booksDeleted })
    },
  })

  const stopAll = () => Promise.all([orchestrator.stop(), bookhost.stop()])
  return { ...orchestrator, bookhost, account, accessTokens, refreshTokens, stopAll }
}
export type LecternCloudServer = Awaited<ReturnType<typeof startLecternCloud>>
