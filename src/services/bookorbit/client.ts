/*
 * Signs in to a BookOrbit server, keeps its session usable and reads its libraries and books.
 * Authorized calls go through json, which takes a token from the store, renews it when it is
 * nearly expired or refused, and hands the request to send; sign-ins, renewals and sign-outs call
 * send directly. Answers pass through the parsers of records.ts before they are returned or
 * stored. Clients share state only through the session store and the two helpers keyed by it: one
 * joins simultaneous renewals, the other queues changes. Code that runs inside that queue must not
 * start a renewal, because the renewal would wait for the same queue.
 */
import { bookOrbitUrl, normalizeBookOrbitUrl } from '#app/lib/addresses/bookorbit-url.ts'
import { createSerializer } from '#app/lib/async/serialized.ts'
import { createKeyedSingleFlight } from '#app/lib/async/single-flight.ts'
import { ExplainedError } from '#app/lib/errors/failure-code.ts'
import { UNREADABLE_ANSWER } from '#app/lib/json/answer-json.ts'
import { textOrNull } from '#app/lib/json/loose-json.ts'
import { noteServerClock } from '#app/lib/time/server-clocks.ts'
import { deviceFetch, type DeviceRequest } from '#app/platform/network.ts'
import { BookOrbitError, errorOfAnswer, hasStatus, SIGN_IN_AGAIN } from './errors.ts'
import {
  type BookOrbitBook,
  type BookOrbitLibrary,
  type BookOrbitLoginOptions,
  type BookOrbitSession,
  type BookOrbitUser,
  parseBook,
  parseLibraries,
  parseLoginOptions,
  parseSession,
  parseUser,
} from './records.ts'
import { array, fail, isCount, record, string } from './validators.ts'

export type BookOrbitSessionStore = {
  /** Clients whose stores have the same key share one token renewal and one write queue. */
  key: string
  /**
   * Null means that nobody is signed in. It may reject when the stored session can't be read,
   * which only adopt tolerates.
   */
  load: () => Promise<BookOrbitSession | null>
  save: (session: BookOrbitSession) => Promise<void>
  clear: () => Promise<void>
}
export type BookOrbitServerInfo = {
  version: string
  instanceId: string | null
  passwordLoginEnabled: boolean
}
/**
 * Callers can't choose how redirects are handled, because send has to see them itself.
 */
export type RequestOptions = Pick<DeviceRequest, 'method' | 'form' | 'signal'> & {
  /** JSON text. */
  body?: string
  /**
   * These replace the default headers of the same name, but not the Authorization header of a
   * request with a token.
   */
  headers?: Record<string, string>
}
type OidcParams = { code: string; codeVerifier: string; redirectUri: string; nonce: string; state: string }

/**
 * Applies only when the caller passes no signal of its own.
 */
const TIMEOUT_MS = 20_000
/**
 * Longer than the default timeout, so a token that passes this check outlasts such a request by
 * the device's clock.
 */
const RENEW_BEFORE_EXPIRY_MS = 30_000
const PAGE_SIZE = 100
/**
 * Ends a listing whose total is never reached, even if each page brings new books.
 */
const MAX_PAGE_INDEX = 100_000
const DEVICE = { clientKind: 'native', deviceLabel: 'Lectern Voduro' }

/** A refresh token can be used only once, so all callers wait for the same renewal. */
const renewOnce = createKeyedSingleFlight<BookOrbitSession>()
/** Runs changes of a stored session one after another. */
export const mutateSession = createSerializer()

export const withBody = (method: string, body: unknown): RequestOptions => ({
  method,
  body: JSON.stringify(body),
})
/**
 * Without an argument the body stays undefined, and send then leaves out the Content-Type header
 * too.
 */
export const post = (body?: unknown): RequestOptions => withBody('POST', body)

/**
 * User ids are numbers of one server, so the same id at another address is another account.
 */
const sameAccount = (a: BookOrbitSession, b: BookOrbitSession) =>
  a.userId === b.userId && a.baseUrl === b.baseUrl

/**
 * The client of a BookOrbit server. It has no state, so each caller can create one. Paths are relative to "/api/v1".
 */
export class BookOrbitClient {
  readonly baseUrl: string
  readonly store: BookOrbitSessionStore

  constructor(address: string, store: BookOrbitSessionStore) {
    // Sessions are stored with this normalized form and compared with it as text.
    this.baseUrl = normalizeBookOrbitUrl(address)
    this.store = store
  }

  /** Sends one request, anonymously without a token. Returns null for status 204. */
  async send(path: string, options: RequestOptions = {}, token?: string): Promise<unknown> {
    // The options come first, so that the redirect mode, the signal and the merged headers below
    // take precedence over them.
    const response = await deviceFetch(bookOrbitUrl(this.baseUrl, path), {
      ...options,
      redirect: 'manual',
      signal: options.signal ?? AbortSignal.timeout(TIMEOUT_MS),
      headers: {
        Accept: 'application/json',
        ...(options.body && { 'Content-Type': 'application/json' }),
        ...options.headers,
        ...(token && { Authorization: `Bearer ${token}` }),
      },
    })
    // The sign-in page of a proxy, or another server, which mustn't get the token
    if (response.status >= 300 && response.status < 400)
      throw new ExplainedError('unreachable', UNREADABLE_ANSWER)
    // Comes after the redirect check, so that a proxy's redirect isn't taken for an answer of this
    // server. Error answers do count.
    noteServerClock(this.baseUrl, response)
    if (response.ok) return response.status === 204 ? null : response.json()
    // The body of an error may be empty or HTML. It then counts as null, and the status alone
    // decides the message.
    throw errorOfAnswer(response.status, await response.json().catch(() => null), this.baseUrl)
  }

  /** Sends a request with the session's token. If it is refused, renews it and tries again. */
  async json(path: string, options?: RequestOptions): Promise<unknown> {
    // Kept, because the renewal has to know which token was refused.
    const token = await this.accessToken()
    try {
      return await this.send(path, options, token)
    } catch (error) {
      // Only a refused token is worth a second try. There is just one, so a second 401 goes to the
      // caller.
      if (!hasStatus(error, 401)) throw error
      return this.send(path, options, await this.tokenAfterRejection(token))
    }
  }

  async session(): Promise<BookOrbitSession> {
    const session = await this.store.load()
    // A session belongs to the address where it was made. If the server's address changes, this
    // keeps the token from being sent to the new one.
    if (session?.baseUrl === this.baseUrl) return session
    throw new BookOrbitError(401, '', 'Sign in to this BookOrbit address again.')
  }

  async accessToken(): Promise<string> {
    const session = await this.session()
    // A token with 10 seconds left is due, one with 40 seconds left isn't.
    const isDue = Date.parse(session.accessTokenExpiresAt) <= Date.now() + RENEW_BEFORE_EXPIRY_MS
    return (isDue ? await this.refresh(session) : session).accessToken
  }

  /** Returns a new token. Renews it only if no other caller has done so. */
  async tokenAfterRejection(token: string | null): Promise<string> {
    // Read again, because another request may have renewed the session meanwhile. A stored token
    // that differs from the refused one is newer and is used as it is.
    const session = await this.session()
    return (session.accessToken === token ? await this.refresh(session) : session).accessToken
  }

  refresh({ refreshToken }: BookOrbitSession): Promise<BookOrbitSession> {
    return renewOnce(this.store.key, async () => {
      // A caller can arrive just after a renewal has ended, still holding the old session. Its
      // refresh token no longer matches, so it gets the current session instead of spending a used
      // token.
      const current = await this.session()
      if (current.refreshToken !== refreshToken) return current
      // The server would refuse an expired refresh token, so no request is made.
      if (Date.parse(current.refreshTokenExpiresAt) <= Date.now())
        throw new BookOrbitError(401, '', SIGN_IN_AGAIN)
      const answer = await this.send('/auth/refresh', post({ refreshToken }))
      const renewed = parseSession(answer, this.baseUrl, current.userId)
      // The request above runs outside the queue, so a sign-out or a new sign-in may have finished
      // in the meantime. The store is therefore read again before anything is written.
      return mutateSession(this.store.key, async () => {
        const stored = await this.store.load()
        if (stored?.refreshToken === refreshToken) {
          await this.store.save(renewed)
          return renewed
        }
        // Somebody signed in again to the same account while the renewal ran. That session stays,
        // and the renewed one is dropped.
        if (stored && sameAccount(stored, renewed)) return stored
        // The store is empty or holds another account. Saving now would undo the sign-out.
        throw new BookOrbitError(401, '', 'This BookOrbit session was signed out.')
      })
    })
  }

  async loginOptions(): Promise<BookOrbitLoginOptions> {
    try {
      return parseLoginOptions(await this.send('/auth/login-options'))
    } catch (error) {
      // A 404 here means that the route doesn't exist, so it gets a message about the address and
      // version. Other errors pass unchanged.
      if (!hasStatus(error, 404)) throw error
      const message =
        'This server is too old for Lectern Voduro, or it is not BookOrbit. Check the address, or ask the server admin to update BookOrbit.'
      throw new BookOrbitError(404, error.code, message)
    }
  }

  async login(
    username: string,
    password: string,
    options?: BookOrbitLoginOptions | null,
  ): Promise<BookOrbitUser> {
    // Checked before the password leaves the device. Callers that already have the options save a
    // request.
    if (!(options ?? (await this.loginOptions())).passwordLoginEnabled)
      fail('This server signs in with single sign-on only. Use the sign-in button above the password.')
    return this.adopt(await this.send('/auth/login', post({ username, password, ...DEVICE })))
  }

  async oidcStart(slug: string): Promise<{ state: string; authorizationEndpoint: string }> {
    const answer = record(await this.send(`/auth/oidc/${encodeURIComponent(slug)}/state`, post()))
    // An empty text fails as well as a missing one.
    const authorizationEndpoint =
      textOrNull(answer.authorizationEndpoint) ||
      fail('BookOrbit could not reach this sign-in provider. Ask the server admin to check its settings.')
    return { state: string(answer.state), authorizationEndpoint }
  }

  async loginWithOidc(params: OidcParams): Promise<BookOrbitUser> {
    return this.adopt(await this.send('/auth/oidc/callback', post({ ...params, ...DEVICE })))
  }

  /** Stores the session of a sign-in answer, unless the connection belongs to another account. */
  async adopt(answer: unknown): Promise<BookOrbitUser> {
    // Both parts are parsed before the queue is entered, so an answer that can't be parsed leaves
    // the stored session alone.
    const user = parseUser(record(answer).user)
    const session = parseSession(answer, this.baseUrl, user.id)
    await mutateSession(this.store.key, async () => {
      // A new sign-in must also work when the stored session can't be read
      const stored = await this.store.load().catch(() => null)
      if (!stored || sameAccount(stored, session)) return this.store.save(session)
      // The server has already opened this session, so it is ended there before the refusal. If
      // that request fails, its error is thrown instead.
      await this.revoke(session)
      fail(
        'This connection belongs to a different BookOrbit account. Add a separate server connection for this account.',
      )
    })
    return user
  }

  /**
   * Uses send and not json, because a 401 in json would start a renewal, and its save would wait
   * forever behind the queued change that called this.
   */
  private revoke({ refreshToken, accessToken }: BookOrbitSession) {
    return this.send('/auth/logout', post({ refreshToken }), accessToken)
  }

  /** The session stays stored when the server can't be reached. */
  logout(): Promise<void> {
    return mutateSession(this.store.key, async () => {
      // The server comes first, since revoking needs the tokens that clear removes.
      await this.revoke(await this.session())
      await this.store.clear()
    })
  }

  async discover(): Promise<BookOrbitServerInfo> {
    // Only the first request needs a session. If either one fails, there is no result.
    const [info, { passwordLoginEnabled }] = await Promise.all([
      this.json('/app-info').then(record),
      this.loginOptions(),
    ])
    return { version: string(info.version), instanceId: textOrNull(info.instanceId), passwordLoginEnabled }
  }

  async user(): Promise<BookOrbitUser> {
    return parseUser(await this.json('/auth/me'))
  }

  async libraries(): Promise<BookOrbitLibrary[]> {
    return parseLibraries(await this.json('/libraries'))
  }

  async book(bookId: number): Promise<BookOrbitBook> {
    return parseBook(await this.json(`/books/${bookId}`))
  }

  /**
   * Yields a library's books, oldest first. Throws instead of ending early, because a sync deletes the books that
   * weren't listed.
   */
  async *books(libraryId: number): AsyncGenerator<BookOrbitBook[]> {
    const seen = new Set<number>()
    let firstTotal: number | undefined
    // Ends only by the return below or by an error. For 250 books it reads pages of 100, 100 and
    // 50.
    for (let page = 0; ; page++) {
      // With the oldest first, a book that is added during the listing goes to the end and doesn't
      // shift the pages before it.
      const query = {
        pagination: { page, size: PAGE_SIZE },
        sort: [{ field: 'addedAt', dir: 'asc' }],
        collapseSeries: false,
        collapseLinked: false,
      }
      const answer = record(await this.json(`/libraries/${libraryId}/books`, post(query)))
      const books = array(answer.items).map((item) => parseBook(item, libraryId))
      const { total } = answer
      // The server must repeat the requested page number. Otherwise one that ignores the paging
      // could send the same page again and again.
      if (!isCount(total) || books.length > PAGE_SIZE || answer.page !== page)
        fail('BookOrbit returned invalid catalog pagination.')
      firstTotal ??= total
      // The size that the set must have if each id is new. After book 1, a second page with book 1
      // again gives a count of 2 but a set of 1.
      const count = seen.size + books.length
      for (const { id } of books) seen.add(id)
      if (total !== firstTotal || seen.size !== count)
        fail('BookOrbit catalog changed during synchronization. Try again.')
      // Each page is checked before it is passed on, but a later one can still fail. The list is
      // complete only when the generator has ended.
      yield books
      // An empty library yields one empty page and ends here.
      if (count >= total) return
      // A page may be shorter than requested, but an empty one before the total is reached would
      // never lead to an end.
      if (!books.length || page >= MAX_PAGE_INDEX) fail('BookOrbit returned an incomplete catalog.')
    }
  }
}
