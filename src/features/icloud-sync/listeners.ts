import { isAnyOf } from '@reduxjs/toolkit'
import { debounce, memoize } from 'es-toolkit/function'
import { logger } from '#app/core/logging/logger.ts'
import { onTableWrite } from '#app/database/connection/read-cache.ts'
import { onLinkPushRequested } from '#app/database/links/link-outbox.ts'
import { getCurrentlyPlayingBookUuid, getWaitingBookUuid } from '#app/features/playback/selectors.ts'
import { throttle } from '#app/lib/async/throttle.ts'
import { hasPassed } from '#app/lib/time/has-passed.ts'
import { onNetworkChange } from '#app/platform/network-state.ts'
import {
  appBackgrounded,
  appForegrounded,
  migrationsComplete,
  positionStored,
  sourceSynced,
  voduroSessionEnded,
} from '#app/store/actions.ts'
import { onAction, startAppListening } from '#app/store/listening.ts'
import { preferenceEndpoints } from '#app/store/preference-endpoints.ts'
import type { AppDispatch, RootState } from '#app/store/types.ts'
import { hasCloudSync, isCloudSyncOn } from './cloud-records.ts'
import type { PassName } from './passes.ts'
import { isSyncablePreference } from './preference-scopes.ts'

const pushDelayMs = 3000
const foregroundGapMs = 300_000
const positionPushMs = 15_000

const passOfTable = new Map<string, PassName>([
  ['book_to_status', 'status'],
  ['list', 'lists'],
  ['book_to_list', 'lists'],
  ['server', 'server'],
  ['server_library', 'server'],
  ['opds_library_index', 'server'],
])

/** Runs the named passes, or all of them. Their code is loaded only when cloud sync is on. */
async function runPasses(dispatch: AppDispatch, names?: readonly PassName[]) {
  if (!(await isCloudSyncOn())) return
  const { ALL_PASSES, runSyncPasses } = await import('./passes.ts')
  await runSyncPasses(names ?? ALL_PASSES, dispatch)
}
async function pullBook(bookUuid: string | null | undefined, dispatch: AppDispatch) {
  if (bookUuid && (await isCloudSyncOn()))
    await (await import('./sync-book.ts')).pullBookProgress(bookUuid, dispatch)
}
async function pushBook(bookUuid: string | null | undefined) {
  if (bookUuid && (await isCloudSyncOn()))
    await (await import('./records/positions.ts')).pushProgressForBook(bookUuid)
}

const openBookOf = (dispatch: AppDispatch) =>
  dispatch((_, getState: () => RootState) => getCurrentlyPlayingBookUuid(getState()))

function startDriver(dispatch: AppDispatch) {
  let lastFullRun = 0
  async function runAll() {
    lastFullRun = Date.now()
    await runPasses(dispatch)
  }
  async function start() {
    await pullBook(openBookOf(dispatch), dispatch)
    await runAll()
    if (await isCloudSyncOn()) await (await import('./passphrase.ts')).syncPassphraseUp()
  }

  const passOf = memoize((name: PassName) => debounce(() => void runPasses(dispatch, [name]), pushDelayMs))
  const schedule = (name: PassName) => passOf(name)()
  onTableWrite((table, sql) => {
    const name = passOfTable.get(table)
    if (name) schedule(name)
    // Its books have lost their lists and statuses with it. This is recorded before they come back, so that it doesn't
    // count as an edit
    if (table === 'server' && /^\s*delete/i.test(sql))
      for (const pass of ['lists', 'status'] as const) schedule(pass)
  })
  onLinkPushRequested(() => schedule('links'))

  let offline = false
  onNetworkChange(({ isConnected }) => {
    if (isConnected && offline) {
      logger.info('[icloud-sync] network restored - running a pass')
      void runAll()
    }
    offline = !isConnected
  })
  onAction(preferenceEndpoints.endpoints.updateGlobalPreference.matchFulfilled, async ({ meta }) => {
    const { name, value } = meta.arg.originalArgs
    if (name === 'icloudSync' && value) await start()
    else if (isSyncablePreference(name)) schedule('settings')
  })
  // These change global preferences, too
  onAction(
    isAnyOf(
      preferenceEndpoints.endpoints.setBookPreferenceGroupAsDefaults.matchFulfilled,
      preferenceEndpoints.endpoints.restoreBookPreferenceGroup.matchFulfilled,
    ),
    () => schedule('settings'),
  )
  onAction(appForegrounded, async () => {
    if (hasPassed(foregroundGapMs, lastFullRun)) await runAll()
  })
  // Lists, statuses, links and positions may have been waiting for the new books
  onAction(sourceSynced, async (_, listener) => {
    await runPasses(dispatch, ['lists', 'server', 'status', 'links', 'progress'])
    // The sweep leaves out the book in the player, which has to be told of a newer position
    await pullBook(getWaitingBookUuid(listener.getState()), dispatch)
  })
  return start()
}

/** `positions/server-sync/listeners.ts` looks for newer positions of the open book, here and on its servers. */
function startOpenBookSync() {
  startAppListening({
    predicate: (_, state, before) =>
      getCurrentlyPlayingBookUuid(state) !== getCurrentlyPlayingBookUuid(before),
    effect: (_, listener) => pushBook(getCurrentlyPlayingBookUuid(listener.getOriginalState())),
  })
  onAction(appBackgrounded, (_, { dispatch }) => pushBook(openBookOf(dispatch)))
  // The reader has been closed, and the app may be closed before the throttled push runs
  onAction(voduroSessionEnded, ({ payload }) => pushBook(payload.bookUuid))
  const pushOf = memoize((bookUuid: string) => throttle(() => void pushBook(bookUuid), positionPushMs))
  onAction(positionStored, ({ payload: { bookUuid, urgent } }) =>
    urgent ? pushBook(bookUuid) : pushOf(bookUuid)(),
  )
}

export function startCloudSyncListeners(): void {
  onAction(migrationsComplete, async (_, listener) => {
    listener.unsubscribe()
    if (!hasCloudSync()) return
    startOpenBookSync()
    await startDriver(listener.dispatch)
  })
}
