import { useSyncExternalStore } from 'react'
import { LECTERN_LABS_ENABLED } from '#app/core/build-flags.ts'
import { type ProfilerStatus, scriptProfiler } from '#app/features/diagnostics/script-profiler.ts'
import { SwitchRow } from '#app/features/settings/rows.tsx'
import { useSettings } from '#app/features/settings/use-settings.ts'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'

const footer =
  'Writes one log line per stall of the script thread, per navigation and per slow, dead or repeat tap, in this build too, and lets you record a profile of the script thread. Lines carry route names and times only. Both are saved in the data folder, under Logs and Profiles. Leave off unless measuring.'

function profileSubtitle(
  { state, startedAt, error, last }: ProfilerStatus,
  unavailable: string | null,
): string {
  if (unavailable) return `Not available. ${unavailable}`
  if (state === 'recording')
    return `Recording since ${new Date(startedAt ?? 0).toLocaleTimeString()}. Stops by itself after 10 minutes.`
  if (state === 'saving') return 'Saving the profile'
  if (error) return `Failed: ${error}`
  if (last) return `Saved ${last.path} (${(last.bytes / 2 ** 20).toFixed(1)} MB, ${last.seconds} s)`
  return 'Samples the script thread until you stop it.'
}

export function StallCaptureSection() {
  const { preferences, update } = useSettings()
  const status = useSyncExternalStore(scriptProfiler.subscribe, scriptProfiler.status)
  if (!LECTERN_LABS_ENABLED) return null
  const unavailable = scriptProfiler.unavailableReason()
  const recording = status.state === 'recording'
  return (
    <ListSection header="Stall capture" footer={footer}>
      <SwitchRow
        title="Stall capture"
        subtitle="Per-event lag, navigation and tap lines"
        accessibilityHint="Double tap to toggle per-event performance logging"
        value={preferences.stallCapture}
        onValueChange={(value) => update({ name: 'stallCapture', value })}
      />
      {preferences.stallCapture && (
        <ListRow
          testID="stall-capture-profile"
          title={recording ? 'Stop profile' : 'Start profile'}
          subtitle={profileSubtitle(status, unavailable)}
          allowMultilineSubtitle
          icon={recording ? 'stop.circle' : 'play.circle'}
          disabled={unavailable !== null || status.state === 'saving'}
          onPress={() => void (recording ? scriptProfiler.stop() : scriptProfiler.start())}
        />
      )}
    </ListSection>
  )
}
