import { calculatePKCECodeChallenge, generateRandomCodeVerifier, generateRandomState } from 'oauth4webapi'
import { hardcoverApiOrigin, hardcoverClientId } from '#app/core/build-flags.ts'
import { logger } from '#app/core/logging/logger.ts'
import { decodeJsonObject } from '#app/database/json-columns.ts'
import {
  deleteReadingAccount,
  getReadingAccount,
  linkedHardcoverAccount,
  markNeedsSignIn,
  type ReadingAccount,
  type ReadingProfile,
  upsertReadingAccount,
} from '#app/features/reading-accounts/queries.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { textOrNull } from '#app/lib/json/loose-json.ts'
import { deviceFetch } from '#app/platform/network.ts'
import { openWebSignIn } from '#app/platform/web/web-sign-in.ts'
import { hardcoverQuery } from './client.ts'
import {
  isGrantRefused,
  type OAuthDiscovery,
  parseDiscoveryDocument,
  readAuthorizeParams,
  tokensFromResponse,
} from './oauth-messages.ts'
import {
  createTokenManager,
  deleteTokens,
  readTokens,
  RefreshRefusedError,
  SignInRequiredError,
  writeTokens,
} from './tokens.ts'

export type ReadingSignInResult =
  | { kind: 'linked'; account: ReadingAccount }
  | { kind: 'cancelled' }
  | { kind: 'failed'; message: string }

const REDIRECT_URI = 'dididevidozur://oauth/hardcover'
const SCOPES = 'read:me:content read:catalog read:library write:library write:reviews'

let discovered: OAuthDiscovery | undefined

async function discover(): Promise<OAuthDiscovery> {
  if (discovered) return discovered
  const issuer = hardcoverApiOrigin()
  const response = await deviceFetch(`${issuer}/.well-known/oauth-authorization-server`, {
    headers: { accept: 'application/json' },
  })
  if (!response.ok) throw new Error(`Hardcover discovery failed (${response.status})`)
  return (discovered = parseDiscoveryDocument(await response.json(), issuer))
}

type Me = { id: number; username: string | null; name: string | null; image: { url: string | null } | null }

async function fetchProfile(token: string): Promise<ReadingProfile> {
  const { data } = await hardcoverQuery<{ me?: Me[] }>(token, '{ me { id username name image { url } } }')
  const me = data?.me?.[0]
  if (!me) throw new Error('Hardcover: `me` returned no user')
  return {
    providerUserId: String(me.id),
    username: me.username,
    displayName: me.name,
    avatarUrl: me.image?.url ?? null,
  }
}

async function postForm(endpoint: string, fields: Record<string, string>) {
  const response = await deviceFetch(endpoint, {
    method: 'POST',
    headers: { 'content-type': 'application/x-www-form-urlencoded', accept: 'application/json' },
    body: new URLSearchParams({ ...fields, client_id: hardcoverClientId() }).toString(),
  })
  const body = decodeJsonObject(await response.text()) ?? {}
  return { ok: response.ok, status: response.status, body, error: textOrNull(body['error']) ?? '' }
}

const failed = (message: string): ReadingSignInResult => ({
  kind: 'failed',
  message: message || 'Sign-in failed',
})

async function signIn(): Promise<ReadingSignInResult> {
  const clientId = hardcoverClientId()
  if (!clientId)
    return failed(
      "No Hardcover client id is set, so this copy of the app can't sign in. The README tells how to set one.",
    )
  const { issuer, authorizationEndpoint, tokenEndpoint } = await discover()
  const state = generateRandomState()
  const verifier = generateRandomCodeVerifier()
  const address = new URL(authorizationEndpoint)
  const request = {
    response_type: 'code',
    client_id: clientId,
    redirect_uri: REDIRECT_URI,
    scope: SCOPES,
    state,
    code_challenge: await calculatePKCECodeChallenge(verifier),
    code_challenge_method: 'S256',
  }
  for (const [name, value] of Object.entries(request)) address.searchParams.set(name, value)

  const session = await openWebSignIn(address.href, REDIRECT_URI)
  if (session.type === 'error') return failed(session.message)
  if (session.type !== 'success') return { kind: 'cancelled' }
  const answer = readAuthorizeParams(new URL(session.url).searchParams, { state, issuer })
  if (answer.kind === 'denied')
    return answer.error === 'access_denied'
      ? { kind: 'cancelled' }
      : failed(answer.description || answer.error)
  if (answer.kind === 'invalid') {
    logger.warn('[reading-accounts] authorize result rejected', { reason: answer.reason })
    return failed('Sign-in response was not valid')
  }

  const { ok, status, body, error } = await postForm(tokenEndpoint, {
    grant_type: 'authorization_code',
    code: answer.code,
    redirect_uri: REDIRECT_URI,
    code_verifier: verifier,
  })
  if (!ok) {
    logger.warn('[reading-accounts] code exchange refused', { status, error })
    return failed('Sign-in was refused')
  }
  const granted = tokensFromResponse(body, Date.now())
  const profile = await fetchProfile(granted.tokens.accessToken)
  const account = await upsertReadingAccount({ scopes: granted.scopes, ...profile })
  await writeTokens(account.uuid, granted.tokens)
  logger.info('[reading-accounts] linked', { accountUuid: account.uuid, scopes: granted.scopes.length })
  return { kind: 'linked', account }
}

/** Runs the authorization-code flow with PKCE in a browser window. Never throws. */
export const signInToReadingProvider = (): Promise<ReadingSignInResult> =>
  signIn().catch((error: unknown) => {
    logger.warn('[reading-accounts] sign-in failed', { error: syncErrorMessage(error) })
    return failed(syncErrorMessage(error))
  })

export const readingAccountTokens = createTokenManager({
  readTokens,
  writeTokens,
  async markNeedsSignIn(accountUuid) {
    await markNeedsSignIn(accountUuid)
    logger.warn('[reading-accounts] needs sign-in', { accountUuid })
  },
  async refresh(accountUuid, refreshToken) {
    if (!(await getReadingAccount(accountUuid))) throw new SignInRequiredError(accountUuid)
    const { tokenEndpoint } = await discover()
    const { ok, status, body, error } = await postForm(tokenEndpoint, {
      grant_type: 'refresh_token',
      refresh_token: refreshToken,
    })
    if (ok) return tokensFromResponse(body, Date.now(), { refreshToken }).tokens
    if (status === 400 && isGrantRefused(error)) throw new RefreshRefusedError(error)
    throw new Error(`Hardcover refresh failed (${status})`)
  },
})

/** Returns null without a linked account. May refresh the token, and throws when that fails. */
export async function hardcoverAccessToken(): Promise<string | null> {
  const account = await linkedHardcoverAccount()
  return account && readingAccountTokens.getAccessToken(account.uuid)
}

async function revokeTokens(accountUuid: string) {
  const tokens = await readTokens(accountUuid)
  if (!tokens) return
  const { revocationEndpoint } = await discover()
  if (!revocationEndpoint) return
  await postForm(revocationEndpoint, {
    token: tokens.refreshToken ?? tokens.accessToken,
    token_type_hint: tokens.refreshToken ? 'refresh_token' : 'access_token',
  })
}

/** Removes the account. Book matches and queued changes stay for the next sign-in. */
export async function disconnectReadingAccount(accountUuid: string): Promise<void> {
  await revokeTokens(accountUuid).catch((error: unknown) =>
    logger.warn('[reading-accounts] revoke skipped', { accountUuid, error: syncErrorMessage(error) }),
  )
  await deleteTokens(accountUuid)
  await deleteReadingAccount(accountUuid)
  logger.info('[reading-accounts] disconnected', { accountUuid })
}
