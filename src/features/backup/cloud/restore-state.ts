import { logger } from '#app/core/logging/logger.ts'
import { useAppDispatch } from '#app/store/hooks.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { sharedValue } from '#app/ui/hooks/shared-value.ts'
import type { RestoreOutcome, RestoreProgress } from './restore-texts.ts'

export type CloudRestoreState =
  | { kind: 'idle' }
  | { kind: 'running'; progress: RestoreProgress }
  | ({ kind: 'done' } & RestoreOutcome)

/** The state of the restore from the cloud. Only one can run. Any screen can start it, and the root layout shows it. */
export const cloudRestore = sharedValue<CloudRestoreState>({ kind: 'idle' })

async function startRestore(dispatch: AppDispatch): Promise<void> {
  if (cloudRestore.read().kind === 'running') return
  cloudRestore.set({ kind: 'running', progress: { stage: 'sync' } })
  try {
    const { restoreFromICloud } = await import('./restore-flow.ts')
    const outcome = await restoreFromICloud(dispatch, (progress) => {
      if (cloudRestore.read().kind === 'running') cloudRestore.set({ kind: 'running', progress })
    })
    cloudRestore.set({ kind: 'done', ...outcome })
  } catch (error) {
    logger.error('[icloud-sync] restore-from-iCloud threw', error)
    cloudRestore.set({
      kind: 'done',
      title: "Couldn't restore",
      body: 'Something went wrong restoring from iCloud. Please try again.',
      ok: false,
    })
  }
}

export function useRestoreFromICloud() {
  const dispatch = useAppDispatch()
  return { restore: () => void startRestore(dispatch), running: cloudRestore.useValue().kind === 'running' }
}
