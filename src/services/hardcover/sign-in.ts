import { calculatePKCECodeChallenge, generateRandomCodeVerifier, generateRandomState } from 'oauth4webapi'
import { logger } from '#app/core/logging/logger.ts'
import { decodeJsonObject } from '#app/database/json-columns.ts'
import {
  deleteReadingAccount,
  getReadingAccount,
  linkedHardcoverAccount,
  type ReadingAccount,
  setReadingAccountState,
  upsertReadingAccount,
} from '#app/features/reading-accounts/queries.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { textOrNull } from '#app/lib/json/loose-json.ts'
import { deviceFetch } from '#app/platform/network.ts'
import { openWebSignIn } from '#app/platform/web/web-sign-in.ts'
import {
  isGrantRefused,
  type OAuthDiscovery,
  parseDiscoveryDocument,
  readAuthorizeParams,
  tokensFromResponse,
} from './oauth-messages.ts'
import { getReadingProvider, type ReadingProvider } from './reading-provider.ts'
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

const discovered = new Map<string, OAuthDiscovery>()

async function discover(provider: ReadingProvider): Promise<OAuthDiscovery> {
  const known = discovered.get(provider.id)
  if (known) return known
  const { issuer } = provider.oauth()
  const response = await deviceFetch(`${issuer}/.well-known/oauth-authorization-server`, {
    headers: { accept: 'application/json' },
  })
  if (!response.ok) throw new Error(`${provider.name} discovery failed (${response.status})`)
  const discovery = parseDiscoveryDocument(await response.json(), issuer)
  discovered.set(provider.id, discovery)
  return discovery
}

async function postForm(provider: ReadingProvider, endpoint: string, fields: Record<string, string>) {
  const response = await deviceFetch(endpoint, {
    method: 'POST',
    headers: { 'content-type': 'application/x-www-form-urlencoded', accept: 'application/json' },
    body: new URLSearchParams({ ...fields, client_id: provider.oauth().clientId }).toString(),
  })
  const body = decodeJsonObject(await response.text()) ?? {}
  return { ok: response.ok, status: response.status, body, error: textOrNull(body['error']) ?? '' }
}

const failed = (message: string): ReadingSignInResult => ({
  kind: 'failed',
  message: message || 'Sign-in failed',
})

async function signIn(provider: ReadingProvider): Promise<ReadingSignInResult> {
  const { issuer, clientId, redirectUri, scopes } = provider.oauth()
  if (!clientId)
    return failed(
      `No ${provider.name} client id is set, so this copy of the app can't sign in. The README tells how to set one.`,
    )
  const { authorizationEndpoint, tokenEndpoint } = await discover(provider)
  const state = generateRandomState()
  const verifier = generateRandomCodeVerifier()
  const address = new URL(authorizationEndpoint)
  const request = {
    response_type: 'code',
    client_id: clientId,
    redirect_uri: redirectUri,
    scope: scopes.join(' '),
    state,
    code_challenge: await calculatePKCECodeChallenge(verifier),
    code_challenge_method: 'S256',
  }
  for (const [name, value] of Object.entries(request)) address.searchParams.set(name, value)

  const session = await openWebSignIn(address.href, redirectUri)
  if (session.type === 'error') return failed(session.message)
  if (session.type !== 'success') return { kind: 'cancelled' }
  const answer = readAuthorizeParams(new URL(session.url).searchParams, { state, issuer })
  if (answer.kind === 'denied')
    return answer.error === 'access_denied'
      ? { kind: 'cancelled' }
      : failed(answer.description || answer.error)
  if (answer.kind === 'invalid') {
    logger.warn('[reading-accounts] authorize result rejected', {
      provider: provider.id,
      reason: answer.reason,
    })
    return failed('Sign-in response was not valid')
  }

  const { ok, status, body, error } = await postForm(provider, tokenEndpoint, {
    grant_type: 'authorization_code',
    code: answer.code,
    redirect_uri: redirectUri,
    code_verifier: verifier,
  })
  if (!ok) {
    logger.warn('[reading-accounts] code exchange refused', { provider: provider.id, status, error })
    return failed('Sign-in was refused')
  }
  const granted = tokensFromResponse(body, Date.now())
  const profile = await provider.fetchProfile(granted.tokens.accessToken)
  const account = await upsertReadingAccount({ provider: provider.id, scopes: granted.scopes, ...profile })
  await writeTokens(account.uuid, granted.tokens)
  logger.info('[reading-accounts] linked', {
    provider: provider.id,
    accountUuid: account.uuid,
    scopes: granted.scopes.length,
  })
  return { kind: 'linked', account }
}

/** Runs the authorization-code flow with PKCE in a browser window. Never throws. */
export async function signInToReadingProvider(providerId: string): Promise<ReadingSignInResult> {
  const provider = getReadingProvider(providerId)
  if (!provider) return failed('Unknown provider')
  try {
    return await signIn(provider)
  } catch (error) {
    logger.warn('[reading-accounts] sign-in failed', { provider: providerId, error: syncErrorMessage(error) })
    return failed(syncErrorMessage(error))
  }
}

async function providerOfAccount(accountUuid: string): Promise<ReadingProvider | null> {
  const account = await getReadingAccount(accountUuid)
  return account && getReadingProvider(account.provider)
}

export const readingAccountTokens = createTokenManager({
  readTokens,
  writeTokens,
  async markNeedsSignIn(accountUuid) {
    await setReadingAccountState(accountUuid, 'needs-sign-in')
    logger.warn('[reading-accounts] needs sign-in', { accountUuid })
  },
  async refresh(accountUuid, refreshToken) {
    const provider = await providerOfAccount(accountUuid)
    if (!provider) throw new SignInRequiredError(accountUuid)
    const { tokenEndpoint } = await discover(provider)
    const { ok, status, body, error } = await postForm(provider, tokenEndpoint, {
      grant_type: 'refresh_token',
      refresh_token: refreshToken,
    })
    if (ok) return tokensFromResponse(body, Date.now(), { refreshToken }).tokens
    if (status === 400 && isGrantRefused(error)) throw new RefreshRefusedError(error)
    throw new Error(`${provider.name} refresh failed (${status})`)
  },
})

/** Returns null without a linked account. May refresh the token, and throws when that fails. */
export async function hardcoverAccessToken(): Promise<string | null> {
  const account = await linkedHardcoverAccount()
  return account && readingAccountTokens.getAccessToken(account.uuid)
}

async function revokeTokens(accountUuid: string) {
  const [provider, tokens] = await Promise.all([providerOfAccount(accountUuid), readTokens(accountUuid)])
  if (!provider || !tokens) return
  const { revocationEndpoint } = await discover(provider)
  if (!revocationEndpoint) return
  await postForm(provider, revocationEndpoint, {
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
