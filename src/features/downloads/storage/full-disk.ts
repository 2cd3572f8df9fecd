import { showConfirmation } from '#app/platform/display/dialogs.ts'
import { files } from '#app/platform/storage/files.ts'

/** With less free space, saving the reading position may already fail. */
const SAFE_FREE_BYTES = 50 * 2 ** 20

/** Called at start: tells the user when the disk is full, and offers the downloads screen to free space. */
export async function warnOfFullDisk(): Promise<void> {
  if (((await files.freeSpace()) ?? Infinity) >= SAFE_FREE_BYTES) return
  const wantsRoom = await showConfirmation(
    'Your disk is full',
    "Lectern can't save your place, your marks or new books until there is free space. Removing downloads makes room.",
    'Show Downloads',
    { cancel: 'Not Now' },
  )
  if (!wantsRoom) return
  const { router } = await import('expo-router')
  router.push('/home/settings/downloads', { withAnchor: true })
}
