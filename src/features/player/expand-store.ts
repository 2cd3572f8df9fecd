import { makeMutable, withTiming } from 'react-native-reanimated'
import { scheduleOnRN } from 'react-native-worklets'
import type { AudioFormat } from '#app/features/playback/track-records.ts'
import { sharedValue } from '#app/ui/hooks/shared-value.ts'

/** The card that grows out of the mini player while the media screen mounts. */
type ExpandState = {
  active: boolean
  bookUuid: string | null
  format: AudioFormat | null
  /** Points from the window's bottom edge to the mini bar's. */
  miniBottom: number
}

const failsafeMs = 10_000
const fadeMs = 220
const inactive: ExpandState = { active: false, bookUuid: null, format: null, miniBottom: 0 }

const state = sharedValue(inactive)
let failsafe: ReturnType<typeof setTimeout> | undefined

/** 0 is the mini bar, 1 the full screen. */
export const expandProgress = makeMutable(0)
export const dismissOpacity = makeMutable(1)

export const isExpanding = (): boolean => state.read().active
export const useExpandState = state.useValue

export function startExpand(bookUuid: string, format: AudioFormat, miniBottom: number): void {
  clearTimeout(failsafe)
  dismissOpacity.set(1)
  state.set({ active: true, bookUuid, format, miniBottom })
}

export function endExpand(): void {
  clearTimeout(failsafe)
  expandProgress.set(0)
  dismissOpacity.set(1)
  state.set(inactive)
}

/** Ends the expansion should the media screen never report its first layout. */
export function armExpandFailsafe(): void {
  if (!isExpanding()) return
  clearTimeout(failsafe)
  failsafe = setTimeout(endExpand, failsafeMs)
}

export function signalMediaReady(): void {
  if (!isExpanding()) return
  dismissOpacity.set(
    withTiming(0, { duration: fadeMs }, (finished) => {
      if (finished) scheduleOnRN(endExpand)
    }),
  )
}
