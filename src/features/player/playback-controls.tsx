import { Fragment } from 'react'
import { PRESET_SPEEDS } from '#app/core/preferences/default-preferences.ts'
import { clampSpeed, snapSkipSeconds } from '#app/features/playback/audio-preferences.ts'
import { usePlaybackAudio } from '#app/features/playback/use-audio-scope.ts'
import { SettingsCard } from '#app/ui/settings/cards.tsx'
import { SettingsNumericStepperRow } from '#app/ui/settings/rows.tsx'
import { SettingsDivider } from '#app/ui/settings/sections.tsx'
import type { GlassTone } from '#app/ui/theme/glass.tsx'
import { SpeedSheetContent } from './speed-sheet.tsx'

const skipRows = [
  { field: 'skipForwardSeconds', label: 'Skip forward', name: 'skip forward seconds' },
  { field: 'skipBackwardSeconds', label: 'Skip backward', name: 'skip backward seconds' },
] as const

/** Speed, Voice Boost and skip intervals of one book, of all podcasts, or of all books. */
export function PlaybackControls({
  bookUuid,
  podcasts = false,
  density = 'default',
  tone,
}: {
  bookUuid?: string
  podcasts?: boolean
  density?: 'default' | 'compact'
  tone?: GlassTone
}) {
  const { audioPreferences: audio, updateAudio } = usePlaybackAudio(bookUuid, podcasts)
  return (
    <SettingsCard tone={tone} density={density === 'compact' ? 'compact' : 'comfortable'}>
      <SpeedSheetContent
        compact
        currentSpeed={audio.speed}
        presetSpeeds={PRESET_SPEEDS}
        onSetSpeed={(speed) => updateAudio({ ...audio, speed: clampSpeed(speed) })}
        voiceBoost={audio.voiceBoost}
        onToggleVoiceBoost={(voiceBoost) => updateAudio({ ...audio, voiceBoost })}
      />
      {skipRows.map(({ field, label, name }) => (
        <Fragment key={field}>
          <SettingsDivider />
          <SettingsNumericStepperRow
            label={label}
            value={audio[field]}
            min={5}
            max={60}
            step={5}
            decimalPlaces={0}
            valueSuffix="s"
            density={density}
            accessibilityLabel={name}
            accessibilityHint={`Adjust ${name}`}
            onValueChange={(proposed) =>
              updateAudio({ ...audio, [field]: snapSkipSeconds(audio[field], proposed) })
            }
          />
        </Fragment>
      ))}
    </SettingsCard>
  )
}
