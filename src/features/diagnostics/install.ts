import { playbackKind } from '#app/core/performance/labels.ts'
import { currentScreen, setPerfPlaybackProvider } from '#app/core/performance/reporter.ts'
import { startEventLoopProbe } from '#app/core/performance/stall-monitor.ts'
import { tapTouchEnd, tapTouchStart } from '#app/core/performance/tap-timing.ts'
import { noteTap } from '#app/core/reporting/repro-trail.ts'
import { observeTouches } from '#app/platform/touches.ts'
import type { RootState } from '#app/store/types.ts'
import { Icon } from '#app/ui/icons/icon.tsx'
import { isCrashReportingOn, startCrashReporting } from './crash-reporting.ts'
import { restoreLibraryContext } from './library-context.ts'
import { startMemoryFootprintLogging } from './memory-footprint.ts'
import { installSentryRepro } from './repro-sessions.ts'
import { installLifecycleBreadcrumbs, logSessionHeader } from './session-log.ts'
import { installGlobalErrorHandlers } from './uncaught-errors.ts'
import { installUsageTaps, usageTouchEnd, usageTouchStart } from './usage-taps.ts'

/** Called once, before the first screen is drawn. */
export function installDiagnostics(getState: () => RootState): void {
  startCrashReporting()
  setPerfPlaybackProvider(() => {
    const { currentlyPlayingBookUuid, currentlyPlayingFormat, isPlaying } = getState().playback
    return {
      kind: playbackKind(currentlyPlayingBookUuid !== null, currentlyPlayingFormat),
      playing: isPlaying,
    }
  })
  installSentryRepro(getState)
  if (isCrashReportingOn()) installUsageTaps({ icons: [Icon], screen: currentScreen })
  installGlobalErrorHandlers()
  logSessionHeader()
  installLifecycleBreadcrumbs()
  startEventLoopProbe()
  startMemoryFootprintLogging()
  void restoreLibraryContext()
  observeTouches(
    (touch) => {
      noteTap()
      tapTouchStart(touch)
      usageTouchStart(touch)
    },
    (touch) => {
      tapTouchEnd(touch)
      usageTouchEnd(touch)
    },
  )
}
