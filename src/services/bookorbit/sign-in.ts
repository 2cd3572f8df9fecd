import { connectionEndpoints } from '#app/features/sources/health/connection-endpoints.ts'
import { hasBooksOf } from '#app/features/sources/known-servers.ts'
import { OtherServerError } from '#app/features/sources/server-address.ts'
import { invalidateServerToken } from '#app/features/sources/server-credentials.ts'
import { type SignInForm, type SourceSignIn, WrongLoginError } from '#app/features/sources/source-sign-in.ts'
import { bookOrbitSyncRequested } from '#app/store/actions.ts'
import type { BookOrbitClient } from './client.ts'
import { hasStatus } from './errors.ts'
import { doubtAnnotations } from './library/annotation-rows.ts'
import { discoverBookOrbitLibraries } from './library/discovery.ts'
import type { BookOrbitUser } from './records.ts'
import { bookOrbitClient, bookOrbitSessionStore, pendingBookOrbit } from './session.ts'
import { fail } from './validators.ts'

/** Signs in with a password or single sign-on. Returns null when the user cancelled. */
async function signIn(
  client: BookOrbitClient,
  { username, password, ssoSlug }: SignInForm,
): Promise<BookOrbitUser | null> {
  if (!ssoSlug)
    return client.login(username, password).catch((error: unknown) => {
      if (hasStatus(error, 401)) throw new WrongLoginError(error)
      // A web page in place of JSON
      throw error instanceof SyntaxError ? new OtherServerError(error) : error
    })
  const provider =
    (await client.loginOptions()).providers.find(({ slug }) => slug === ssoSlug) ??
    fail('This BookOrbit server no longer offers this sign-in.')
  const { BookOrbitSsoCancelled, signInWithBookOrbitSso } = await import('./sso.ts')
  return signInWithBookOrbitSso(client, provider).catch((error: unknown) => {
    if (error instanceof BookOrbitSsoCancelled) return null
    throw error
  })
}

export const bookOrbitSignIn: SourceSignIn = {
  loginOptions: async (baseUrl) => pendingBookOrbit(baseUrl, baseUrl).loginOptions(),

  async connect({ uuid: serverUuid, baseUrl }, form) {
    const client = pendingBookOrbit(baseUrl, serverUuid)
    const user = await signIn(client, form)
    if (!user) return null
    const info = await client.discover().catch(() => null)
    return {
      instanceId: info?.instanceId ?? undefined,
      // Not every release tells an id. Books are only numbered, so their titles count, too
      isSame: (server) =>
        hasBooksOf(server, async (id, title) => (await client.book(Number(id))).title === title),
      baseUrl: client.baseUrl,
      accountId: String(user.id),
      username: user.username,
      abandon: () => client.logout(),
      async finish(dispatch) {
        await bookOrbitSessionStore(serverUuid).save(await client.session())
        invalidateServerToken(serverUuid, dispatch)
        void dispatch(
          connectionEndpoints.endpoints.checkServerConnectionsHealth.initiate(
            { serverUuid },
            { track: false },
          ),
        )
        await discoverBookOrbitLibraries(serverUuid)
        dispatch(bookOrbitSyncRequested({ serverUuid }))
      },
    }
  },

  async signInAgain({ uuid: serverUuid }, form) {
    // Stores the session at once, as it refuses another account
    const client = await bookOrbitClient(serverUuid)
    await doubtAnnotations(serverUuid)
    const user = await signIn(client, form)
    const info = user && (await client.discover().catch(() => null))
    return (
      user && {
        instanceId: info?.instanceId ?? undefined,
        accountId: String(user.id),
        username: user.username,
        async finish(dispatch) {
          invalidateServerToken(serverUuid, dispatch)
          dispatch(bookOrbitSyncRequested({ serverUuid }))
        },
      }
    )
  },
}
