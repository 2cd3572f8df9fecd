import { version } from '#app/platform/build-facts.ts'
import { launchAddress } from '#app/platform/links.ts'
import { sharedValue } from '#app/ui/shared-value.ts'

/** A note may lead to a page: "settings/playback" is one of the tab that the reader is in. */
export type PatchNote = string | { text: string; to: string }
type Release = { version: string; notes: readonly PatchNote[] }
/** Newest first. Nothing has been released yet. */
export const releases: readonly Release[] = []

const open = sharedValue(false)
export const openPatchNotes = (): void => open.set(true)
export const closePatchNotes = (): void => open.set(false)

/** What's New, for the screens that offer it and those that wait for its end. */
export const useDididevIdozur = () => ({ openPatchNotes, patchNotesVisible: open.use() })

/** Each version tells of itself once, unless a link led here. */
export const patchNotesAreDue = (lastSeenVersion: string): boolean =>
  releases.length > 0 && launchAddress() === null && lastSeenVersion !== version
