import { ICloudSync, isICloudSyncAvailable } from '#app/platform/cloud.ts'
import { useLoaded } from '#app/ui/hooks/use-loaded.ts'

/* On a computer, the cloud is a folder that the user syncs. The app is started with it. */

const PROBLEMS = {
  none: 'Needs a folder that your computers share: start the app with --cloud FOLDER.',
  missing: "The shared folder can't be reached. Nothing leaves this computer until it is back.",
  unjoined:
    'The shared folder holds nothing from another computer yet. Wait until it has synced, or start your first computer with --new-cloud FOLDER.',
  unwritable:
    "This computer can't write to the shared folder, so nothing leaves it. Check the folder's free space and permissions.",
  ready: null,
}

const loadStatus = async (): Promise<keyof typeof PROBLEMS> =>
  isICloudSyncAvailable() ? ICloudSync.folderStatus() : 'none'

/** `problem` says why nothing reaches the cloud now; null when it does. Without a folder, nothing ever will. */
export function useCloudFolder(): { hasFolder: boolean; problem: string | null } {
  const { currentData: status = 'ready' } = useLoaded(loadStatus, [])
  return { hasFolder: status !== 'none', problem: PROBLEMS[status] }
}
