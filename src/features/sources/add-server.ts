import { ABS_ADD_ENABLED } from '#app/core/build-flags.ts'
import { logger } from '#app/core/logging/logger.ts'
import type { ServerProvider } from '#app/database/schema.ts'
import { listAllServerConnections } from '#app/database/servers/connections.ts'
import { getServerDisplayName, PROVIDER_FACTS } from '#app/database/servers/provider-facts.ts'
import { accountOf, addressesOf, instanceIdOf } from '#app/database/servers/server-identity.ts'
import { getServer, getServers, type Server } from '#app/database/servers/servers.ts'
import { isServerAddress, normalizeSourceUrl, readSourceUrl } from '#app/database/servers/sources.ts'
import { clearServerReauth, markServerSyncError } from '#app/features/library/slice.ts'
import { syncErrorMessage } from '#app/lib/error-text.ts'
import { showAlert } from '#app/platform/display/dialogs.ts'
import { randomUUID } from '#app/platform/random.ts'
import { loadProvider } from '#app/services/providers.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { connectionEndpoints } from './health/connection-endpoints.ts'
import { signInAdvice } from './server-address.ts'
import { readLoginScope } from './server-credentials.ts'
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
 * Returns the server if it is here already with this account, at whatever address. One that came from another device or
 * a backup may still wait for its first sign-in.
 */
async function findAdded({
  provider,
  baseUrl,
  username,
  instanceId,
}: NewServer & { instanceId?: string }): Promise<Server | undefined> {
  const [servers, connections] = await Promise.all([getServers(), listAllServerConnections()])
  const there = servers.filter(
    (server) =>
      server.provider === provider &&
      (addressesOf(server, connections).some((address) => normalizeSourceUrl(address) === baseUrl) ||
        (!!instanceId && instanceIdOf(server) === instanceId)),
  )
  const same = there.find((server) => accountOf(server.username) === accountOf(username))
  if (same) return same
  for (const server of there)
    if (!(server.username && username) && !(await readLoginScope(server.uuid))) return server
  return undefined
}

/** Lets the server use the address that the user typed, which can be a new one. */
async function moveTo(serverUuid: string, url: string, dispatch: AppDispatch): Promise<void> {
  const { addServerConnection, updateServerConnection, setActiveServerConnection } =
    connectionEndpoints.endpoints
  const known = (await listAllServerConnections()).find(
    (connection) => connection.serverUuid === serverUuid && normalizeSourceUrl(connection.url) === url,
  )
  const { uuid: connectionUuid } = known
    ? await dispatch(
        updateServerConnection.initiate({ serverUuid, connectionUuid: known.uuid, enabled: true }),
      ).unwrap()
    : await dispatch(addServerConnection.initiate({ serverUuid, url })).unwrap()
  await dispatch(setActiveServerConnection.initiate({ serverUuid, connectionUuid })).unwrap()
}

async function continueWith(
  { uuid, baseUrl, enabled }: Server,
  form: SignInForm & { baseUrl: string },
  dispatch: AppDispatch,
): Promise<string | null> {
  if (normalizeSourceUrl(baseUrl) !== form.baseUrl) await moveTo(uuid, form.baseUrl, dispatch)
  if (!(await signInAgain(await getServer(uuid), form, dispatch))) return null
  if (enabled === 'false')
    await dispatch(serversEndpoints.endpoints.setServerEnabled.initiate({ uuid, enabled: true }))
  return uuid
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

  const login = { username, password, ssoSlug: sso?.slug }
  const added = await findAdded({ ...form, baseUrl, username })
  if (added) return continueWith(added, { ...login, baseUrl }, dispatch)

  let accepted: Partial<AcceptedServer> | null
  try {
    const { signIn } = (await loadProvider(provider)) ?? {}
    accepted = signIn ? await signIn.connect({ uuid, baseUrl }, login) : {}
  } catch (error) {
    const { step, title } = describeRefusal(form, error)
    logger.warn(`[ServerScreen] ${source} ${step} failed: ${syncErrorMessage(error)}`)
    void showAlert(title, signInAdvice(error, source))
    return null
  }
  if (!accepted) return null
  // The source may have completed the typed address
  const address = accepted.baseUrl ?? baseUrl
  const found =
    !sso &&
    (await findAdded({
      ...form,
      baseUrl: address,
      username: accepted.username ?? username,
      instanceId: accepted.instanceId,
    }))
  if (found) {
    void accepted.abandon?.().catch(() => {})
    return continueWith(found, { ...login, baseUrl: address }, dispatch)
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
    const signedIn = await (await loadProvider(server.provider))?.signIn?.signInAgain(server, form)
    if (!signedIn) return false
    const username = signedIn.username ?? form.username
    await dispatch(
      serversEndpoints.endpoints.setServerAccount.initiate({ uuid: serverUuid, username: username || null }),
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
