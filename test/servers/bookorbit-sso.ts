/*
 * Runs a sign-in flow with oidc-provider on the test server's own address. The app asks for a
 * state, the browser goes through "/auth" and the form, and the callback route trades the code for
 * the claims of an ID token. A session is issued only if those claims name the test server's user
 * and carry the nonce that the app sent.
 */
import { randomUUID } from 'node:crypto'
import { text } from 'node:stream/consumers'
import { Provider } from 'oidc-provider'
import { json } from './base.ts'
import type { BookOrbitPeer } from './bookorbit.ts'

/**
 * Must equal the `clientId` that the login options announce, or the provider doesn't know the app.
 */
const CLIENT_ID = 'orbit'
const SIGN_IN_FORM = '<!doctype html><form method="post"><input name="login"><button>Sign in</button></form>'

/** Adds a real OpenID provider as the server's sign-in "Family ID". Its page is at "/interaction". */
export function addSingleSignOn(peer: BookOrbitPeer): void {
  const identity = new Provider(peer.url, {
    clients: [
      {
        client_id: CLIENT_ID,
        token_endpoint_auth_method: 'none',
        redirect_uris: [`${peer.url}/oauth2-callback`],
      },
    ],
    // The login name typed into the form becomes the account's `sub`; the callback route decides
    // whether it is the right user.
    findAccount: (_, accountId) => ({ accountId, claims: () => ({ sub: accountId }) }),
    ttl: { AccessToken: 600, IdToken: 600, Grant: 600, Interaction: 600, Session: 600 },
    features: { devInteractions: { enabled: false } },
  })
  for (const prefix of ['/auth', '/token']) peer.mount(prefix, identity.callback())
  peer.mount('/interaction', async (request, response) => {
    if (request.method === 'GET') return response.setHeader('content-type', 'text/html').end(SIGN_IN_FORM)
    // The body can still be read here, because the base server leaves it unread for mounted
    // handlers.
    const accountId = new URLSearchParams(await text(request)).get('login') ?? ''
    const grant = new identity.Grant({ accountId, clientId: CLIENT_ID })
    grant.addOIDCScope('openid profile email')
    return identity.interactionFinished(request, response, {
      login: { accountId },
      consent: { grantId: await grant.save() },
    })
  })

  const states = new Set<string>()
  peer.route('POST /api/v1/auth/oidc/family/state', () => {
    const state = randomUUID()
    states.add(state)
    return json({ state, authorizationEndpoint: `${peer.url}/auth` })
  })
  // Like BookOrbit, exchanges the code with the app's verifier and compares the nonce
  peer.route('POST /api/v1/auth/oidc/callback', async (request) => {
    const sent = request.json<Record<'code' | 'codeVerifier' | 'redirectUri' | 'nonce' | 'state', string>>()
    const body = new URLSearchParams({
      grant_type: 'authorization_code',
      client_id: CLIENT_ID,
      code: sent.code,
      code_verifier: sent.codeVerifier,
      redirect_uri: sent.redirectUri,
    })
    const answer = await fetch(`${peer.url}/token`, { method: 'POST', body })
    // `delete` is true once per state, so a repeated callback is refused. A failed exchange stops
    // before it and keeps the state.
    if (!answer.ok || !states.delete(sent.state)) return json({ message: 'Refused' }, 401)
    const { id_token: idToken } = await answer.json()
    const { sub, nonce } = JSON.parse(Buffer.from(idToken.split('.')[1], 'base64url').toString())
    return sub === peer.state.user.username && nonce === sent.nonce
      ? json(peer.issueSession())
      : json({ message: 'Refused' }, 401)
  })
}
