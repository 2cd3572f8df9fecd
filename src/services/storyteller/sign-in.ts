import { logger } from '#app/core/logging/logger.ts'
import { decodeJsonObject } from '#app/database/json-columns.ts'
import { findServer, type Server } from '#app/database/servers/servers.ts'
import { normalizeSourceUrl } from '#app/database/servers/sources.ts'
import { connectionEndpoints } from '#app/features/sources/health/connection-endpoints.ts'
import { findKnownServer, hasBooksOf, signInToKnownServer } from '#app/features/sources/known-servers.ts'
import { OtherServerError, signInAdvice } from '#app/features/sources/server-address.ts'
import { saveServerSession, type ServerSession } from '#app/features/sources/server-credentials.ts'
import { serversEndpoints } from '#app/features/sources/server-endpoints.ts'
import { retryRefusedDownloads } from '#app/features/sources/source-sign-in.ts'
import { syncServerByProvider } from '#app/features/sources/sync-dispatch.ts'
import { failureCodeOf } from '#app/lib/errors/failure-code.ts'
import { textOrNull } from '#app/lib/json/loose-json.ts'
import { showAlert } from '#app/platform/display/dialogs.ts'
import { deviceFetch } from '#app/platform/network.ts'
import { randomUUID } from '#app/platform/random.ts'
import { openWebSignIn } from '#app/platform/web/web-sign-in.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { storytellerAccountId } from './permissions.ts'
import { signedInRequest } from './signed-in-request.ts'
import { bookPath } from './urls.ts'

const SIGN_IN_PATH = '/api/v2/token/app'
/** The address to which the server's page redirects, with the short-lived token. */
const REDIRECT_URL = 'storyteller://settings'
const EXCHANGE_TIMEOUT_MS = 30_000
const BOOK_TIMEOUT_MS = 5000
const ACCOUNT_TIMEOUT_MS = 5000

/** Returns the `sub` claim of a JSON Web Token. It isn't verified here, because the server does that. */
function subjectOf(token: string): string | null {
  const payload = (token.split('.')[1] ?? '').replaceAll('-', '+').replaceAll('_', '/')
  const bytes = Uint8Array.from(atob(payload), (character) => character.charCodeAt(0))
  const subject = decodeJsonObject(new TextDecoder().decode(bytes))?.sub
  return typeof subject === 'string' ? subject : null
}

/** Returns a script for the server's own sign-in page, so that only the password must be typed. */
const fillInUserName = (username: string, signInUrl: string) => `
  const field = location.origin === ${JSON.stringify(new URL(signInUrl).origin)}
    && document.querySelector('[name="username"], [name="usernameOrEmail"]');
  if (field && !field.value) {
    // Otherwise React wouldn't notice
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value').set.call(field, ${JSON.stringify(username)});
    field.dispatchEvent(new Event('input', { bubbles: true }));
    document.querySelector('[type="password"]')?.focus();
  }`

async function askBrowserForToken(signInUrl: string, knownUser?: string | null): Promise<string> {
  const script = knownUser ? fillInUserName(knownUser, signInUrl) : undefined
  const result = await openWebSignIn(signInUrl, REDIRECT_URL, { script })
  if (result.type !== 'success') {
    logger.error(`LoginButton: Auth session failed - ${result.type}`)
    const reason = result.type === 'error' ? `. ${result.message}` : ''
    throw new Error(`Auth session result - ${result.type}${reason}`)
  }
  const token = URL.parse(result.url)?.searchParams.get('token')
  logger.info(`LoginButton: token extracted: ${Boolean(token)}`)
  if (token) return token
  logger.error('LoginButton: Server did not return an auth token')
  // The query could contain a secret under another name
  logger.info(`LoginButton: result.url=${result.url.split(/[?#]/)[0]}`)
  throw new Error('Server did not return an auth token')
}

/** Exchanges the short-lived token of the sign-in page for one that is kept. */
export async function exchangeToken(signInUrl: string, token: string): Promise<{ access_token: string }> {
  const response = await deviceFetch(signInUrl, {
    method: 'POST',
    body: JSON.stringify({ token }),
    signal: AbortSignal.timeout(EXCHANGE_TIMEOUT_MS),
  })
  const { status, ok } = response
  logger.info(`LoginButton: Response status: ${status}`)
  const body = await response.text()
  if (!ok) logger.error(`LoginButton: Failed to get session token: ${status} - ${body}`)
  const answer = decodeJsonObject(body)
  const isPage = /<(!doctype|html)/i.test(body)
  // A proxy also sends a page while the server behind it is down
  const isOther = isPage && failureCodeOf({ status }) !== 'unreachable'
  if (isOther || [404, 405].includes(status)) throw new OtherServerError(`${status}`)
  const reason = isPage ? `The server answered ${status}.` : `${status} - ${body}`
  if (!ok) throw new Error(textOrNull(answer?.message) ?? reason)
  const accessToken = answer?.access_token
  if (typeof accessToken !== 'string' || !accessToken)
    throw new Error('Server did not return a session token')
  return { access_token: accessToken }
}

/** Returns the id that the account keeps when it is renamed, if the server tells it. */
async function readAccountId(
  serverUrl: string,
  { access_token }: ServerSession['sessionToken'],
): Promise<string | undefined> {
  const session = { baseUrl: serverUrl, token: access_token }
  const answer = await signedInRequest(session, '/user', { signal: AbortSignal.timeout(ACCOUNT_TIMEOUT_MS) })
    .then((response) => response.text())
    .catch(() => null)
  return storytellerAccountId(answer)
}

/** Updates the server's status, its book list and its downloads after a sign-in. */
async function resumeAfterSignIn(serverUuid: string, dispatch: AppDispatch): Promise<void> {
  const { checkServerConnectionsHealth } = connectionEndpoints.endpoints
  await dispatch(checkServerConnectionsHealth.initiate({ serverUuid, forceActive: true }))
  await Promise.all([
    syncServerByProvider(dispatch, 'storyteller_manual', serverUuid),
    retryRefusedDownloads(serverUuid, dispatch),
  ])
}

/** Storyteller servers have no id of their own, but only one knows the ids of its books. */
const givesBooksOf = (server: Server, { serverUrl, sessionToken }: ServerSession): Promise<boolean> =>
  hasBooksOf(server, async (id) => {
    const session = { baseUrl: serverUrl, token: sessionToken.access_token }
    const signal = AbortSignal.timeout(BOOK_TIMEOUT_MS)
    const answer = await signedInRequest(session, bookPath(id), { signal })
    return answer.ok && decodeJsonObject(await answer.text())?.uuid === id
  })

/**
 * Stores the sign-in of a new server, or of one that is here already with this account, at whatever address. Returns
 * its uuid.
 */
export async function addStorytellerSession(
  session: ServerSession,
  dispatch: AppDispatch,
  name?: string,
): Promise<string> {
  const { username } = session
  const baseUrl = normalizeSourceUrl(session.serverUrl)
  const save = async ({ uuid }: Server) => {
    await saveServerSession({ ...session, serverUuid: uuid }, dispatch)
    return true
  }
  const isSame = (server: Server) => givesBooksOf(server, session)
  const known = await findKnownServer({ provider: 'storyteller_manual', baseUrl, username, isSame })
  if (known) {
    await signInToKnownServer(known, baseUrl, save, dispatch)
    return known.uuid
  }
  const { createSourceServer } = serversEndpoints.endpoints
  const server = await dispatch(
    createSourceServer.initiate({ uuid: randomUUID(), provider: 'storyteller_manual', baseUrl, name }),
  ).unwrap()
  await save(server)
  return server.uuid
}

/**
 * Signs in on the server's own page. Adds the server unless `serverUuid` or its address is known. Shows every failure
 * as an alert, and returns whether it succeeded.
 */
export async function signInToStoryteller(
  { serverUrl, serverUuid, name }: { serverUrl: string; serverUuid?: string; name?: string },
  dispatch: AppDispatch,
): Promise<boolean> {
  logger.info('LoginButton: Starting auth flow')
  logger.info(`LoginButton: serverUrl=${serverUrl}, serverUuid=${serverUuid}`)
  logger.info(`LoginButton: redirectUrl=${REDIRECT_URL}`)
  const signInUrl = URL.parse(SIGN_IN_PATH, serverUrl)?.href
  if (!signInUrl || !/^https?:/.test(signInUrl)) {
    void showAlert("Enter your Storyteller server's address first.")
    return false
  }
  try {
    const known = serverUuid ? await findServer(serverUuid) : undefined
    const token = await askBrowserForToken(signInUrl, known?.username)
    const username = subjectOf(token)
    if (!username) {
      logger.error('Failed to log in: Auth token is missing username')
      throw new Error('Auth token is missing username')
    }
    logger.info(`LoginButton: Fetching session token from ${serverUrl}`)
    const sessionToken = await exchangeToken(signInUrl, token)
    logger.info(`LoginButton: Session token received, username=${username}`)
    const accountId = await readAccountId(serverUrl, sessionToken)
    const session = { serverUrl, sessionToken, username, accountId }
    if (serverUuid) await saveServerSession({ ...session, serverUuid }, dispatch)
    const uuid = serverUuid ?? (await addStorytellerSession(session, dispatch, name))
    void resumeAfterSignIn(uuid, dispatch)
    return true
  } catch (error) {
    void showAlert(`Failed to log in: ${signInAdvice(error, 'Storyteller')}`)
    return false
  }
}
