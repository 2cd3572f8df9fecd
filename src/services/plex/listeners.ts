import { isAnyOf } from '@reduxjs/toolkit'
import { getServers } from '#app/database/servers/servers.ts'
import { audioPositionChanged, bookOpened, isPlayingChanged } from '#app/features/playback/playback-slice.ts'
import { getCurrentTrackIndex } from '#app/features/playback/selectors.ts'
import { serversEndpoints } from '#app/features/sources/server-endpoints.ts'
import { startSyncListener } from '#app/features/sources/source-sync.ts'
import { hasPassed } from '#app/lib/time/has-passed.ts'
import { migrationsComplete, playbackEnded, plexSyncRequested, sourceSynced } from '#app/store/actions.ts'
import { onAction, startAppListening } from '#app/store/listening.ts'
import type { RootState } from '#app/store/types.ts'
import type { PlexPlayState } from './account/client.ts'
import { discoverServers, plexResourcesRefreshRequested, selectPlexAccount } from './account/slice.ts'

const POSITION_REPORT_GAP_MS = 30_000

const session = () => import('./account/session.ts')
const listPlexRows = async () => (await getServers()).filter(({ provider }) => provider === 'plex_manual')

function startSessionListeners(): void {
  onAction(migrationsComplete, async (_action, { dispatch }) => {
    if ((await listPlexRows()).length) await (await session()).restorePlexSessionOnAppLaunch(dispatch)
  })
  startAppListening({
    predicate: (_action, now, before) => now.plexAuth.accessToken !== before.plexAuth.accessToken,
    effect: async (_action, api) => (await session()).storeSession(api.getState().plexAuth),
  })
  onAction(sourceSynced, ({ payload: { serverUuid, provider } }, { dispatch }) => {
    if (provider === 'plex_manual') dispatch(plexResourcesRefreshRequested({ serverUuid }))
  })
  onAction(plexResourcesRefreshRequested, async ({ payload }, { dispatch }) =>
    dispatch((await session()).rediscoverServers(payload.serverUuid)),
  )
  onAction(discoverServers.fulfilled, async ({ payload }, api) => {
    const account = selectPlexAccount(api.getState())
    await (await session()).storeDiscoveredServers(payload, account, api.dispatch, { isChosen: true })
  })
  // Removing the last Plex server deletes all Plex tokens on the device
  onAction(
    serversEndpoints.endpoints.deleteServer.matchFulfilled,
    async ({ payload: { server } }, { dispatch }) => {
      if (server?.provider !== 'plex_manual' || (await listPlexRows()).length) return
      await (await session()).forgetPlexAccount(dispatch)
    },
  )
}

function startTimelineListener(): void {
  const backoff = { failures: 0, quietUntil: 0 }
  let positionReportedAt = 0

  async function report(rootState: RootState, state: PlexPlayState) {
    const { currentlyPlayingBookUuid: bookUuid, currentlyPlayingFormat } = rootState.playback
    if (!bookUuid || currentlyPlayingFormat !== 'audiobook' || !(await listPlexRows()).length) return
    const { reportTimeline } = await import('./timeline.ts')
    await reportTimeline({ bookUuid, trackIndex: getCurrentTrackIndex(rootState), state }, backoff)
  }

  onAction(
    isAnyOf(bookOpened, isPlayingChanged, audioPositionChanged, playbackEnded),
    async (action, api) => {
      const state = api.getState()
      if (bookOpened.match(action)) Object.assign(backoff, { failures: 0, quietUntil: 0 })
      else if (playbackEnded.match(action)) await report(state, 'stopped')
      else if (isPlayingChanged.match(action))
        await report(state, action.payload.isPlaying ? 'playing' : 'paused')
      else if (state.playback.isPlaying && hasPassed(POSITION_REPORT_GAP_MS, positionReportedAt)) {
        positionReportedAt = Date.now()
        await report(state, 'playing')
      }
    },
  )
}

export function startPlexListeners(): void {
  startSessionListeners()
  startSyncListener('Plex', 'plex_manual', plexSyncRequested, async (serverUuid, dispatch) =>
    (await import('./sync-endpoints.ts')).runPlexSync(serverUuid, dispatch),
  )
  startTimelineListener()
}
