import { showsWhatsNewAtLaunch } from '#app/core/build-flags.ts'
import { version } from '#app/platform/build-facts.ts'
import { launchAddress } from '#app/platform/links.ts'
import { sharedValue } from '#app/ui/hooks/shared-value.ts'

const open = sharedValue(false)
export const openPatchNotes = (): void => open.set(true)
export const closePatchNotes = (): void => open.set(false)

/** Opens What's New, and tells whether it is open, so that other screens can wait for its end. */
export const useDididevIdozur = () => ({ openPatchNotes, patchNotesVisible: open.useValue() })

/** Returns whether to show the notes: once per version, unless a link started the app. */
export const patchNotesAreDue = (lastSeenVersion: string): boolean =>
  showsWhatsNewAtLaunch() && launchAddress() === null && lastSeenVersion !== version
