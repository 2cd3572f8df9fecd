import { DEV_FEATURES_ENABLED } from '#app/core/build-flags.ts'
import { logger } from '#app/core/logging/logger.ts'
import { forceDonatePlayback } from '#app/core/native/absent-features.ts'
import { reportException } from '#app/core/reporting/crash-reports.ts'
import {
  formatIdentifierCoverage,
  getIdentifierCoverage,
} from '#app/features/developer/probes/identifier-coverage.ts'
import { probeSourcePayloads } from '#app/features/developer/probes/source-payloads.ts'
import { useMemoryFootprintMB } from '#app/features/diagnostics/memory-footprint.ts'
import { StallCaptureSection } from '#app/features/diagnostics/screens/stall-capture-section.tsx'
import { useListRecentlyEngagedBooksQuery } from '#app/features/library/index-endpoints.ts'
import { SwitchRow } from '#app/features/settings/rows.tsx'
import { useSettings } from '#app/features/settings/use-settings.ts'
import { buildContinueSnapshot } from '#app/features/widgets/continue-snapshot.ts'
import { showAlert } from '#app/platform/display/dialogs.ts'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { PageMessage } from '#app/ui/messages/page-message.tsx'
import { SettingsScreen } from '#app/ui/settings/scaffold.tsx'
import { alertOutcome } from './alert-outcome.ts'
import { DevSeedResetSection } from './seed-reset-section.tsx'

const PROBE_PREVIEW_LENGTH = 1200

function MemorySection() {
  const megabytes = useMemoryFootprintMB()
  return (
    <ListSection
      header="Memory"
      footer="Live process footprint (phys_footprint), the number iOS jetsam judges. Updates every second. Also logged every 15s as [mem]."
    >
      <ListRow title="Footprint" subtitle={megabytes > 0 ? `${Math.round(megabytes)} MB` : 'unavailable'} />
    </ListSection>
  )
}

const showCoverage = () =>
  alertOutcome({ done: 'Identifier coverage', failed: 'Coverage failed' }, async () =>
    formatIdentifierCoverage(await getIdentifierCoverage()).trimStart(),
  )

const showPayloads = () =>
  alertOutcome({ done: 'Source payloads', failed: 'Probe failed' }, async () => {
    const report = await probeSourcePayloads()
    return `${report.slice(0, PROBE_PREVIEW_LENGTH)}\n\n(The full report is in the log.)`.trimStart()
  })

const LinkingSection = () => (
  <ListSection
    header="Cross-source linking"
    footer="Phase 0 measurement (FA20.9). Reports how much identity evidence each source actually carries, and how many cross-source duplicates an identifier could join. The gap between the last two numbers is the work a fuzzy matcher would have to do."
  >
    <ListRow
      title="Identifier coverage"
      subtitle="ISBN / ASIN / size / duration / filename fill rate, and what each could actually join"
      icon="barcode"
      chevron={false}
      allowMultilineSubtitle
      onPress={showCoverage}
    />
    <ListRow
      title="Probe source payloads"
      subtitle="Ask each server for one item and report which identifier fields it really sends. The full report goes to the log."
      icon="stethoscope"
      chevron={false}
      allowMultilineSubtitle
      onPress={showPayloads}
    />
  </ListSection>
)

function DonationSection() {
  const [book] = buildContinueSnapshot(useListRecentlyEngagedBooksQuery().data ?? []).listen
  function donate(): void {
    if (!book) {
      void showAlert('Nothing to donate', 'Play or make progress in an audiobook/readaloud first.')
      return
    }
    alertOutcome({ done: 'Donation result', failed: 'Donation failed' }, async () => {
      const result = await forceDonatePlayback(book.uuid)
      logger.info('[ForceDonate]', result)
      return result
    })
  }
  return (
    <ListSection header="Siri & Spotlight">
      <ListRow
        title="Force Siri donation"
        subtitle={book ? `Donate “${book.title}” to Listening Suggestions` : 'No continue-listening book yet'}
        icon="waveform.badge.mic"
        allowMultilineSubtitle
        onPress={donate}
      />
    </ListSection>
  )
}

const CrashTestSection = () => (
  <ListSection header="Crash & error testing">
    <ListRow
      title="Send test error"
      icon="exclamationmark.triangle"
      destructive
      onPress={() => reportException(new Error(`Sentry test error ${Date.now()}`))}
    />
    <ListRow
      title="Trigger native crash"
      subtitle="Needs a phone build"
      icon="xmark.octagon"
      destructive
      disabled
    />
  </ListSection>
)

function DeveloperTools() {
  const { preferences, update } = useSettings()
  return (
    <SettingsScreen>
      <DevSeedResetSection />
      <MemorySection />
      <ListSection
        header="Voduro diagnostics"
        footer="Emits a verbose [RDIAG] trail (navigator build and retry, settled pagination, page turns, highlight and clip boundaries) to the console and the log. Follow it in the data folder with: tail -f documents/Logs/*.log | grep RDIAG. Chatty during playback, leave off unless diagnosing."
      >
        <SwitchRow
          title="Voduro diagnostics"
          subtitle="Verbose voduro/audio breadcrumbs"
          icon="ladybug"
          accessibilityHint="Double tap to toggle verbose reader logging"
          value={preferences.voduroDiagnostics}
          onValueChange={(value) => update({ name: 'voduroDiagnostics', value })}
        />
      </ListSection>
      <StallCaptureSection />
      <LinkingSection />
      <ListSection
        header="Integration mockups"
        footer="Surface demo-only UI. The Bookstore toggle and Royal Road and Patreon now live in Settings → Dev and QA builds only → Lectern Labs."
      >
        <SwitchRow
          title="Show Patreon Mockup"
          subtitle="Surface the Patreon integration UI"
          icon="heart"
          accessibilityHint="Double tap to toggle"
          value={preferences.showPatreonMockup}
          onValueChange={(value) => update({ name: 'showPatreonMockup', value })}
        />
      </ListSection>
      <DonationSection />
      <CrashTestSection />
    </SettingsScreen>
  )
}

/** The users of other builds can still reach the route by a link. */
export const DeveloperSettings = () =>
  DEV_FEATURES_ENABLED ? (
    <DeveloperTools />
  ) : (
    <PageMessage title="These pages are in dev and QA builds only." />
  )
