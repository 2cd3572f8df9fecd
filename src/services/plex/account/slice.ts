import { createAction, createAsyncThunk, createSlice, isAnyOf } from '@reduxjs/toolkit'
import type { AppDispatch } from '#app/store/types.ts'
import type { PlexDevice, PlexDirectory, PlexHomeUser, PlexUser } from './records.ts'

/** The music libraries of one server, and the address from which they were read. */
type ServerLibraries = {
  status: 'loading' | 'failed' | 'known'
  sections?: PlexDirectory[]
  winningUri?: string
}
type PlexAuthState = {
  isAuthenticated: boolean
  /** That of the chosen member after a switch. */
  accessToken: string | null
  userId: number | null
  user: PlexUser | null
  homeUsers: PlexHomeUser[]
  selectedHomeUserId: number | null
  discoveredServers: PlexDevice[]
  isDiscovering: boolean
  /** By machine identifier. */
  librariesByServer: Partial<Record<string, ServerLibraries>>
}
/** The account, or the chosen member of its Plex Home. */
export type PlexAccount = { username: string | null; accountId: string }
type WithAuth = { plexAuth: PlexAuthState }
export type PlexSession = { accessToken: string; userId: number; selectedHomeUserId?: number | null }

const initialState: PlexAuthState = {
  isAuthenticated: false,
  accessToken: null,
  userId: null,
  user: null,
  homeUsers: [],
  selectedHomeUserId: null,
  discoveredServers: [],
  isDiscovering: false,
  librariesByServer: {},
}

const operation = createAsyncThunk.withTypes<{ state: WithAuth }>()
const account = () => import('./account-api.ts')

type Api = { getState: () => WithAuth; dispatch: unknown }
async function tokenOf({ getState, dispatch }: Api): Promise<string> {
  const token =
    getState().plexAuth.accessToken ??
    (await (dispatch as AppDispatch)((await import('./session.ts')).plexAccountToken()))
  if (!token) throw new Error('Not authenticated')
  return token
}

export const pollPlexPin = operation(
  'plexAuth/pollPlexPin',
  async ({ pinId }: { pinId: number }, { signal }) => {
    const { pollPin, completeAuthentication } = await account()
    const accessToken = await pollPin(pinId, signal)
    const user = await completeAuthentication(accessToken)
    return { accessToken, user, userId: user.id, selectedHomeUserId: null }
  },
)

export const restoreSession = operation(
  'plexAuth/restoreSession',
  async ({ accessToken, userId, selectedHomeUserId = null }: PlexSession) => ({
    accessToken,
    userId,
    selectedHomeUserId,
    user: await (await account()).fetchUserInfo(accessToken),
  }),
)

export const fetchHomeUsers = operation('plexAuth/fetchHomeUsers', async (_: void, api) =>
  (await account()).getHomeUsers(await tokenOf(api)),
)

export const switchPlexUser = operation(
  'plexAuth/switchPlexUser',
  async ({ userId, pin }: { userId: number; pin?: string }, api) =>
    (await account()).switchUser(await tokenOf(api), userId, pin),
)

export const resolveServerLibraries = operation(
  'plexAuth/resolveServerLibraries',
  async (device: PlexDevice, api) => {
    const { connections } = device
    if (!connections.length) throw new Error('No connections for server')
    const { fetchLibrarySectionsRacing } = await import('./connection-race.ts')
    const { isMusicSection } = await import('./records.ts')
    const accessToken = await (await import('./resources.ts')).readMachineToken(device)
    const winner = await fetchLibrarySectionsRacing(connections, accessToken || (await tokenOf(api)))
    if (!winner) throw new Error('No reachable Plex connection')
    return { ...winner, sections: winner.sections.filter(isMusicSection) }
  },
)

/** The libraries are loaded afterwards, server by server. */
export const discoverServers = operation(
  'plexAuth/discoverServers',
  async (_: void, api) => {
    for (;;) {
      const token = await tokenOf(api)
      const servers = await (await account()).listAccountServers(token)
      // Another member was chosen meanwhile, who may have access to others
      if (token !== api.getState().plexAuth.accessToken) continue
      for (const server of servers) void api.dispatch(resolveServerLibraries(server))
      return servers
    }
  },
  { condition: (_, { getState }) => !getState().plexAuth.isDiscovering },
)

export const plexResourcesRefreshRequested = createAction<{ serverUuid: string }>(
  'plexAuth/resourcesRefreshRequested',
)

/** The Plex sign-in of this run. The server rows and the saved session are permanent. */
export const plexAuthSlice = createSlice({
  name: 'plexAuth',
  initialState,
  reducers: {
    logout: () => initialState,
    clearServerLibraries(state) {
      state.librariesByServer = {}
    },
  },
  extraReducers: (builder) =>
    builder
      .addCase(fetchHomeUsers.fulfilled, (state, { payload }) => {
        state.homeUsers = payload
      })
      .addCase(fetchHomeUsers.rejected, (state) => {
        state.homeUsers = []
      })
      .addCase(switchPlexUser.fulfilled, (state, { payload: { accessToken, userId, username } }) => {
        state.accessToken = accessToken
        state.selectedHomeUserId = userId
        if (username) state.user = { ...state.user, username }
        state.discoveredServers = []
        state.librariesByServer = {}
      })
      .addCase(discoverServers.pending, (state) => {
        state.isDiscovering = true
      })
      .addCase(discoverServers.fulfilled, (state, { payload }) => {
        state.isDiscovering = false
        state.discoveredServers = payload
      })
      .addCase(discoverServers.rejected, (state) => {
        state.isDiscovering = false
      })
      .addCase(resolveServerLibraries.pending, ({ librariesByServer: all }, { meta: { arg } }) => {
        all[arg.clientIdentifier] = { ...all[arg.clientIdentifier], status: 'loading' }
      })
      .addCase(resolveServerLibraries.fulfilled, ({ librariesByServer: all }, { meta: { arg }, payload }) => {
        all[arg.clientIdentifier] = { ...payload, status: 'known' }
      })
      .addCase(resolveServerLibraries.rejected, ({ librariesByServer: all }, { meta: { arg } }) => {
        all[arg.clientIdentifier] = { status: 'failed' }
      })
      .addMatcher(isAnyOf(pollPlexPin.fulfilled, restoreSession.fulfilled), (state, { payload }) => ({
        ...state,
        ...payload,
        isAuthenticated: true,
      })),
})

export const { logout, clearServerLibraries } = plexAuthSlice.actions

/** Returns the name of the chosen Home member, else that of the account, which may have none. */
export const selectPlexUserName = ({ plexAuth: { homeUsers, selectedHomeUserId, user } }: WithAuth) =>
  homeUsers.find(({ id }) => id === selectedHomeUserId)?.title || user?.username || null

/** Returns who is signed in, for the rows of their libraries. */
export function selectPlexAccount(state: WithAuth): PlexAccount | null {
  const { accessToken, selectedHomeUserId, user } = state.plexAuth
  const id = selectedHomeUserId ?? user?.id
  return accessToken && id ? { username: selectPlexUserName(state), accountId: String(id) } : null
}
