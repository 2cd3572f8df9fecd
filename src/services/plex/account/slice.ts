import { createAction, createAsyncThunk, createSlice, isAnyOf } from '@reduxjs/toolkit'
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
type WithAuth = { plexAuth: PlexAuthState }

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

function tokenOf({ plexAuth }: WithAuth): string {
  if (!plexAuth.accessToken) throw new Error('Not authenticated')
  return plexAuth.accessToken
}

export const pollPlexPin = operation(
  'plexAuth/pollPlexPin',
  async ({ pinId }: { pinId: number }, { signal }) => {
    const { pollPin, completeAuthentication } = await account()
    const accessToken = await pollPin(pinId, signal)
    const user = await completeAuthentication(accessToken)
    return { accessToken, user, userId: user.id }
  },
)

export const restoreSession = operation(
  'plexAuth/restoreSession',
  async ({ accessToken, userId }: { accessToken: string; userId: number }) => ({
    accessToken,
    userId,
    user: await (await account()).fetchUserInfo(accessToken),
  }),
)

export const fetchHomeUsers = operation('plexAuth/fetchHomeUsers', async (_: void, { getState }) =>
  (await account()).getHomeUsers(tokenOf(getState())),
)

export const switchPlexUser = operation(
  'plexAuth/switchPlexUser',
  async ({ userId, pin }: { userId: number; pin?: string }, { getState }) =>
    (await account()).switchUser(tokenOf(getState()), userId, pin),
)

export const resolveServerLibraries = operation(
  'plexAuth/resolveServerLibraries',
  async (device: PlexDevice, { getState }) => {
    const { connections } = device
    if (!connections.length) throw new Error('No connections for server')
    const { fetchLibrarySectionsRacing } = await import('./connection-race.ts')
    const { isMusicSection } = await import('./records.ts')
    const accessToken = await (await import('./resources.ts')).readMachineToken(device)
    const winner = await fetchLibrarySectionsRacing(connections, accessToken || tokenOf(getState()))
    if (!winner) throw new Error('No reachable Plex connection')
    return { ...winner, sections: winner.sections.filter(isMusicSection) }
  },
)

/** The libraries are loaded afterwards, server by server. */
export const discoverServers = operation(
  'plexAuth/discoverServers',
  async (_: void, { getState, dispatch }) => {
    const servers = await (await account()).listAccountServers(tokenOf(getState()))
    for (const server of servers) void dispatch(resolveServerLibraries(server))
    return servers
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

/** Returns the name of the chosen Home member, else that of the account. */
export const selectPlexUserName = ({ plexAuth: { homeUsers, selectedHomeUserId, user } }: WithAuth) =>
  homeUsers.find(({ id }) => id === selectedHomeUserId)?.title ?? user?.username
