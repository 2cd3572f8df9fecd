import { ABS_ADD_ENABLED } from '#app/core/build-flags.ts'
import { logger } from '#app/core/logging/logger.ts'
import type { ServerProvider } from '#app/database/schema.ts'
import { getServerDisplayName, PROVIDER_FACTS } from '#app/database/servers/provider-facts.ts'
import type { Server } from '#app/database/servers/servers.ts'
import { isServerAddress, normalizeSourceUrl, readSourceUrl } from '#app/database/servers/sources.ts'
import { clearServerReauth, markServerSyncError } from '#app/features/library/slice.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { showAlert } from '#app/platform/display/dialogs.ts'
import { tryLoginsAgain } from '#app/platform/network.ts'
import { randomUUID } from '#app/platform/random.ts'
import { loadProvider } from '#app/services/providers.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { connectionEndpoints } from './health/connection-endpoints.ts'
import { signInToKnownServer, findKnownServer } from './known-servers.ts'
import { otherPossibleAddress, signInAdvice } from './server-address.ts'
import { serversEndpoints } from './server-endpoints.ts'
import {
  type AcceptedServer,
  retryRefusedDownloads,
  type SignInForm,
  type SsoProvider,
  WrongLoginError,
} from './source-sign-in.ts'

export const canAddServerOf = (provider: ServerProvider): boolean =>
  provider !== 'audiobookshelf_manual' || ABS_ADD_ENABLED

type NewServer = Omit<SignInForm, 'ssoSlug'> & {
  provider: ServerProvider
  baseUrl: string
  /** What the user typed, if `baseUrl` was completed from it. */
  typedUrl?: string
  name?: string
  sso?: SsoProvider
}

type Login = Pick<SignInForm, 'username' | 'password'>
/** Uses the login in an address such as "https://user:password@host" for the fields that are empty. */
export function withLoginOfUrl({ username, password }: Login, url: string): Login {
  return (!username && !password && readSourceUrl(url).login) || { username, password }
}

function describeRefusal({ provider, sso }: NewServer, error: unknown): { step: string; title: string } {
  if (sso) return { step: 'single sign-on', title: `Couldn't sign in with ${sso.name}` }
  if (provider === 'opds_manual' && !(error instanceof WrongLoginError))
    return { step: 'check before add', title: "Couldn't find an OPDS feed" }
  return { step: 'sign-in', title: `Couldn't sign in to ${PROVIDER_FACTS[provider].name}` }
}

/**
 * Stores a server once its source has accepted the address and the credentials. Shows every failure as an alert.
 * Returns the server's uuid, or null when none was added. A server that is here already is only signed in to.
 */
export async function addServer(form: NewServer, dispatch: AppDispatch): Promise<string | null> {
  const { provider, name, sso } = form
  const baseUrl = normalizeSourceUrl(form.baseUrl)
  const { username, password } = withLoginOfUrl(form, form.baseUrl)
  const source = PROVIDER_FACTS[provider].name
  const uuid = randomUUID()
  if (!isServerAddress(baseUrl)) {
    void showAlert("Couldn't add server", 'Enter a valid address.')
    return null
  }

  await tryLoginsAgain()
  const login = { username, password, ssoSlug: sso?.slug }
  const signIn = (server: Server) => signInAgain(server, login, dispatch)
  const known = await findKnownServer({ provider, baseUrl, username })
  if (known) return signInToKnownServer(known, baseUrl, signIn, dispatch)

  let accepted: Partial<AcceptedServer> | null
  try {
    const loaded = await loadProvider(provider)
    accepted = loaded?.signIn ? await loaded.signIn.connect({ uuid, baseUrl }, login) : {}
  } catch (error) {
    const { step, title } = describeRefusal(form, error)
    logger.warn(`[ServerScreen] ${source} ${step} failed: ${syncErrorMessage(error)}`)
    void showAlert(title, signInAdvice(error, source))
    return null
  }
  if (!accepted) return null
  // The source may have completed the typed address
  const address = accepted.baseUrl ?? baseUrl
  const found = await findKnownServer({
    provider,
    baseUrl: address,
    username: accepted.username ?? username,
    instanceId: accepted.instanceId,
    accountId: accepted.accountId,
    isSame: accepted.isSame,
  })
  if (found) {
    void accepted.abandon?.().catch(() => {})
    if (!sso) return signInToKnownServer(found, address, signIn, dispatch)
    void showAlert(`${accepted.username} has this server already: ${getServerDisplayName(found)}.`)
    return null
  }

  const { error: refusal } = await dispatch(
    serversEndpoints.endpoints.createSourceServer.initiate({
      uuid,
      provider,
      name,
      baseUrl: address,
      username: (accepted.username ?? username) || undefined,
    }),
  )
  if (refusal) {
    void accepted.abandon?.().catch(() => {})
    void showAlert("Couldn't add server", syncErrorMessage(refusal) || 'Could not add this server.')
    return null
  }

  const otherUrl = form.typedUrl && (await otherPossibleAddress(form.typedUrl, address))
  if (otherUrl)
    await dispatch(
      connectionEndpoints.endpoints.addServerConnection.initiate({ serverUuid: uuid, url: otherUrl }),
    )

  try {
    await accepted.finish?.(dispatch)
  } catch (error) {
    const message = syncErrorMessage(error)
    dispatch(markServerSyncError({ serverUuid: uuid, message }))
    logger.warn(`[ServerScreen] ${source} discovery failed: ${message}`)
    void showAlert(`${source} connection saved`, message)
  }
  return uuid
}

/** Replaces a server's credentials and nothing else. Shows a failure as an alert, and returns whether it succeeded. */
export async function signInAgain(server: Server, form: SignInForm, dispatch: AppDispatch): Promise<boolean> {
  const serverUuid = server.uuid
  try {
    await tryLoginsAgain()
    const signedIn = await (await loadProvider(server.provider))?.signIn?.signInAgain(server, form)
    if (!signedIn) return false
    const { username = form.username, accountId, instanceId } = signedIn
    const account = { username: username || null, accountId, instanceId }
    await dispatch(
      serversEndpoints.endpoints.setServerAccount.initiate({ uuid: serverUuid, ...account }),
    ).unwrap()
    await signedIn.finish(dispatch)
    dispatch(clearServerReauth(serverUuid))
    void dispatch(connectionEndpoints.endpoints.checkServerConnectionsHealth.initiate({ serverUuid }))
    void retryRefusedDownloads(serverUuid, dispatch)
    return true
  } catch (error) {
    logger.warn(`[ServerSignIn] ${server.provider} sign-in failed: ${syncErrorMessage(error)}`)
    void showAlert(
      `Couldn't sign in to ${getServerDisplayName(server)}`,
      signInAdvice(error, PROVIDER_FACTS[server.provider].name),
    )
    return false
  }
}
