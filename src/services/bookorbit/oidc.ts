import { calculatePKCECodeChallenge, generateRandomCodeVerifier, generateRandomNonce } from 'oauth4webapi'
import { withoutTrailingSlashes } from '#app/lib/addresses/trailing-slashes.ts'
import type { BookOrbitSsoProvider } from './records.ts'
import { fail, webUrlOrNull } from './validators.ts'

/** What the app itself chooses for one sign-in. The server issues the state. */
export type OidcAttempt = { codeVerifier: string; codeChallenge: string; nonce: string }
export type OidcCallback = { kind: 'code'; code: string; state: string } | { kind: 'error'; message: string }

export async function createOidcAttempt(): Promise<OidcAttempt> {
  const codeVerifier = generateRandomCodeVerifier()
  const codeChallenge = await calculatePKCECodeChallenge(codeVerifier)
  return { codeVerifier, codeChallenge, nonce: generateRandomNonce().slice(0, 22) }
}

/**
 * Returns the address to which the identity provider redirects, a page of the BookOrbit server. The sign-in window
 * stops before it loads that.
 */
export const oidcRedirectUri = (baseUrl: string): string =>
  `${withoutTrailingSlashes(baseUrl)}/oauth2-callback`

export function buildAuthorizeUrl(
  authorizationEndpoint: string,
  provider: BookOrbitSsoProvider,
  {
    redirectUri,
    codeChallenge,
    state,
    nonce,
  }: Record<'redirectUri' | 'codeChallenge' | 'state' | 'nonce', string>,
): string {
  const url = new URL(
    webUrlOrNull(authorizationEndpoint) ?? fail('BookOrbit returned an invalid sign-in address.'),
  )
  const parameters = {
    response_type: 'code',
    client_id: provider.clientId,
    redirect_uri: redirectUri,
    scope: provider.scopes,
    code_challenge: codeChallenge,
    code_challenge_method: 'S256',
    state,
    nonce,
  }
  for (const [name, value] of Object.entries(parameters)) url.searchParams.set(name, value)
  return url.href
}

/** Reads the provider's answer from an address. Returns null for any other address, which may be loaded. */
export function readOidcCallback(address: string, redirectUri: string): OidcCallback | null {
  const url = URL.parse(address)
  const expected = URL.parse(redirectUri)
  if (!url || url.origin !== expected?.origin || withoutTrailingSlashes(url.pathname) !== expected.pathname)
    return null
  const { error, error_description: description, code, state } = Object.fromEntries(url.searchParams)
  if (error === 'access_denied') return { kind: 'error', message: 'Sign-in was cancelled.' }
  if (error) return { kind: 'error', message: description || `Sign-in failed (${error}).` }
  return code && state
    ? { kind: 'code', code, state }
    : { kind: 'error', message: 'Sign-in did not return a code.' }
}
