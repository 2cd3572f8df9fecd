import { showsWhatsNewAtLaunch } from '#app/core/build-flags.ts'
import { version } from '#app/platform/build-facts.ts'
import { launchAddress } from '#app/platform/links.ts'
import { sharedValue } from '#app/ui/shared-value.ts'

const open = sharedValue(false)
export const openPatchNotes = (): void => open.set(true)
export const closePatchNotes = (): void => open.set(false)

/** What's New, for the screens that offer it and those that wait for its end. */
export const useDididevIdozur = () => ({ openPatchNotes, patchNotesVisible: open.use() })

/** Each version shows its notes once, unless a link started the app. */
export const patchNotesAreDue = (lastSeenVersion: string): boolean =>
  showsWhatsNewAtLaunch() && launchAddress() === null && lastSeenVersion !== version
