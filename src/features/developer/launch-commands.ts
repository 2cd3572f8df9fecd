import { logger } from '#app/core/logging/logger.ts'
import { backupFailureError } from '#app/features/backup/backup-failure.ts'
import { invalidateRestoredQueries } from '#app/features/backup/restart.ts'
import { backupServerState, restoreServerState } from '#app/features/backup/server-state.ts'
import { errorText } from '#app/lib/errors/error-text.ts'
import { showConfirmation } from '#app/platform/display/dialogs.ts'
import { addStorytellerSession } from '#app/services/storyteller/sign-in.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { DEV_RESET_LABELS, parseDevResetKind } from './reset-plan.ts'
import { runDevReset } from './reset.ts'
import { runSampleLibrary } from './sample-library.ts'
import { DEV_SEED_LABELS, parseDevSeedPreset, runDevSeed } from './seed.ts'

type LaunchQuery = Record<string, string | string[] | undefined>
type LaunchCommand = {
  /** Names the command in the log. */
  name: string
  /** Describes the command in the question to the user. */
  effect: string
  /** Set when a failure counts as one of the backup's operations in crash reports. */
  backupOperation?: string
  run: (dispatch: AppDispatch) => Promise<unknown>
}

/** A link runs one command: the first valid one that it names. */
function parseLaunchCommand(query: LaunchQuery): LaunchCommand | null {
  const kind = parseDevResetKind(query.reset)
  if (kind)
    return {
      name: 'dev reset',
      effect: `${DEV_RESET_LABELS[kind].title}. ${DEV_RESET_LABELS[kind].detail}`,
      run: (dispatch) => runDevReset(dispatch, kind),
    }
  const preset = parseDevSeedPreset(query.seed)
  if (preset)
    return {
      name: 'dev seed',
      effect: `Remove every server on this device, then seed: ${DEV_SEED_LABELS[preset]}.`,
      run: (dispatch) => runDevSeed(dispatch, preset),
    }
  if (query.samples === '1')
    return { name: 'sample books', effect: 'Import the sample library.', run: runSampleLibrary }
  if (query.backup === '1')
    return {
      name: 'backup',
      effect: 'Back up the servers, settings, lists and places, replacing the last such backup.',
      backupOperation: 'server-backup',
      async run() {
        const { serverCount, tokensCopied, includesTokens } = await backupServerState()
        logger.info(
          `[launch] backup ok: servers=${serverCount} tokens=${tokensCopied} includesTokens=${includesTokens}`,
        )
      },
    }
  if (query.restore === '1')
    return {
      name: 'restore',
      effect: 'Replace the servers, settings, lists and places with those of the last server backup.',
      backupOperation: 'server-restore',
      async run() {
        const { serverCount, tokensRestored } = await restoreServerState()
        logger.info(`[launch] restore ok: servers=${serverCount} tokens=${tokensRestored}`)
      },
    }
  const { testServer: serverUrl, token } = query
  if (!serverUrl || !token || typeof serverUrl !== 'string' || typeof token !== 'string') return null
  return {
    name: 'test server session',
    effect: `Sign in to the Storyteller server at ${serverUrl}.`,
    run: (dispatch) =>
      addStorytellerSession(
        { serverUrl, sessionToken: { access_token: token }, username: 'smoke-test' },
        dispatch,
      ),
  }
}

/**
 * Runs the command of a link. Always asks first, because any web page or book can contain such a link. Never rejects.
 */
export async function runLaunchLink(query: LaunchQuery, dispatch: AppDispatch): Promise<void> {
  const command = parseLaunchCommand(query)
  if (!command) return
  const { name, effect, backupOperation, run } = command
  const confirmed = await showConfirmation(
    'Run this developer link?',
    `${effect}\n\nOnly run a link that you opened yourself.`,
    'Run',
    { destructive: true },
  )
  if (!confirmed) return logger.info(`[launch] ${name} declined`)
  try {
    await run(dispatch)
    invalidateRestoredQueries(dispatch)
  } catch (error) {
    const report = backupOperation && backupFailureError(backupOperation, 'device', error)
    logger.error(`[launch] ${name} failed`, report || errorText(error))
  }
}
