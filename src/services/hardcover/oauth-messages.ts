import { finiteOrNull } from '#app/lib/json/finite-or-null.ts'
import { isRecord } from '#app/lib/json/is-record.ts'
import { textOrNull } from '#app/lib/json/loose-json.ts'
import type { ReadingTokens } from './tokens.ts'

export type OAuthDiscovery = {
  issuer: string
  authorizationEndpoint: string
  tokenEndpoint: string
  revocationEndpoint: string | null
}

export function parseDiscoveryDocument(document: unknown, issuer: string): OAuthDiscovery {
  const fields = isRecord(document) ? document : {}
  if (fields['issuer'] !== issuer)
    throw new Error(`OAuth discovery: issuer mismatch (${String(fields['issuer'])})`)
  const authorizationEndpoint = textOrNull(fields['authorization_endpoint'])
  const tokenEndpoint = textOrNull(fields['token_endpoint'])
  if (!authorizationEndpoint || !tokenEndpoint) throw new Error('OAuth discovery: endpoints missing')
  return {
    issuer,
    authorizationEndpoint,
    tokenEndpoint,
    revocationEndpoint: textOrNull(fields['revocation_endpoint']),
  }
}

type AuthorizeResult =
  | { kind: 'code'; code: string }
  | { kind: 'denied'; error: string; description: string | null }
  | { kind: 'invalid'; reason: 'state' | 'issuer' | 'no-code' }

export function readAuthorizeParams(
  params: URLSearchParams,
  expected: { state: string; issuer: string },
): AuthorizeResult {
  if (params.get('state') !== expected.state) return { kind: 'invalid', reason: 'state' }
  if ((params.get('iss') ?? expected.issuer) !== expected.issuer) return { kind: 'invalid', reason: 'issuer' }
  const error = params.get('error')
  if (error) return { kind: 'denied', error, description: params.get('error_description') }
  const code = params.get('code')
  return code ? { kind: 'code', code } : { kind: 'invalid', reason: 'no-code' }
}

/** An answer without a new refresh token keeps the previous one. */
export function tokensFromResponse(
  body: Record<string, unknown>,
  now: number,
  previous?: Pick<ReadingTokens, 'refreshToken'>,
): { tokens: ReadingTokens; scopes: string[] } {
  const accessToken = textOrNull(body['access_token'])
  if (!accessToken) throw new Error('token response: no access_token')
  const lifeSeconds = finiteOrNull(body['expires_in'])
  return {
    tokens: {
      accessToken,
      refreshToken: textOrNull(body['refresh_token']) || previous?.refreshToken || null,
      expiresAt: lifeSeconds === null ? null : now + lifeSeconds * 1000,
    },
    scopes: textOrNull(body['scope'])?.split(' ').filter(Boolean) ?? [],
  }
}

export const isGrantRefused = (code: string): boolean => code === 'invalid_grant' || code === 'invalid_client'
