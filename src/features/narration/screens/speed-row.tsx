import { SPEAK_RATE_MAX, SPEAK_RATE_MIN, speakRateRequested } from '#app/features/narration/speak/slice.ts'
import { useAppDispatch } from '#app/store/hooks.ts'
import { SettingsNumericStepperRow } from '#app/ui/settings/rows.tsx'

/** The action's listener applies the rate to a running reading, and saves it. */
export function SpeedRow({ speed }: { speed: number }) {
  const dispatch = useAppDispatch()
  return (
    <SettingsNumericStepperRow
      label="Speed"
      value={speed}
      min={SPEAK_RATE_MIN}
      max={SPEAK_RATE_MAX}
      step={0.25}
      valueSuffix="x"
      accessibilityLabel="Narration speed"
      accessibilityHint="Adjust how fast narration reads"
      onValueChange={(rate) => dispatch(speakRateRequested({ rate }))}
    />
  )
}
