import { round } from 'es-toolkit/math'
import { Fragment } from 'react'
import {
  isFennowMode,
  needsDownloadNotice,
  speechModelSubtitle,
} from '#app/features/playback/listening-modes.ts'
import { usePlaybackAudio } from '#app/features/playback/use-audio-scope.ts'
import { useAdvancedSettings } from '#app/features/settings/tiers.ts'
import { useSettings } from '#app/features/settings/use-settings.ts'
import { transcriptFailureCode, transcriptStopCopy } from '#app/features/transcripts/failures.ts'
import { modelProgressText, useSpeechModelProgress } from '#app/features/transcripts/speech-model.ts'
import { showAlert } from '#app/platform/display/dialogs.ts'
import { getSpeechModelStatus, linkedReadalongNative } from '#app/platform/speech/recognition.ts'
import { useLoaded } from '#app/ui/hooks/use-loaded.ts'
import { Icon } from '#app/ui/icons/icon.tsx'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { SettingsCard } from '#app/ui/settings/cards.tsx'
import { SettingsNumericStepperRow, SettingsSwitchRow } from '#app/ui/settings/rows.tsx'
import { SettingsScreen } from '#app/ui/settings/scaffold.tsx'
import {
  SettingsDescription,
  SettingsDivider,
  SettingsListCard,
  SettingsSection,
} from '#app/ui/settings/sections.tsx'
import { PlaybackControls } from './playback-controls.tsx'

const rewindRows = [
  {
    field: 'afterBreak',
    label: 'Long break',
    name: 'long break rewind',
    hint: 'Adjust rewind seconds after a long break',
  },
  {
    field: 'afterInterruption',
    label: 'Interruption',
    name: 'interruption rewind',
    hint: 'Adjust rewind seconds after an interruption',
  },
] as const

function AutomaticRewindSection() {
  const { preferences, update } = useSettings()
  const rewind = preferences.automaticRewind
  const change = (fields: Partial<typeof rewind>) =>
    void update({ name: 'automaticRewind', value: { ...rewind, ...fields } })
  return (
    <SettingsSection label="Automatic Rewind">
      <SettingsCard>
        <SettingsDescription>
          Automatically rewind a few seconds after long breaks or audio interruptions.
        </SettingsDescription>
        <SettingsSwitchRow
          label="Enabled"
          checked={rewind.enabled}
          onCheckedChange={(enabled) => change({ enabled })}
        />
        {rewindRows.map(({ field, label, name, hint }) => (
          <Fragment key={field}>
            <SettingsDivider />
            <SettingsNumericStepperRow
              label={label}
              value={rewind[field]}
              min={1}
              max={30}
              step={1}
              decimalPlaces={0}
              valueSuffix="s"
              disabled={!rewind.enabled}
              accessibilityLabel={name}
              accessibilityHint={hint}
              onValueChange={(seconds) => change({ [field]: round(seconds, 2) })}
            />
          </Fragment>
        ))}
      </SettingsCard>
    </SettingsSection>
  )
}

function SpeechModelSection() {
  const download = useSpeechModelProgress()
  const { data } = useLoaded(getSpeechModelStatus, download ? null : [])
  const status = download ? 'downloading' : data
  const canDownload = needsDownloadNotice(status)
  const subtitle = [
    speechModelSubtitle(status),
    download && `${modelProgressText(download)} · tap to stop`,
    canDownload && 'tap to download now',
  ]
    .filter(Boolean)
    .join(' · ')
  function changeDownload() {
    if (download) void linkedReadalongNative?.stopSpeechModelDownload()
    else
      linkedReadalongNative?.downloadSpeechModel().catch((error: unknown) => {
        const code = transcriptFailureCode(error)
        if (code !== 'LR_MODEL_STOPPED') void showAlert('Speech Model', transcriptStopCopy(code).message)
      })
  }
  return (
    <SettingsSection label="Speech Model">
      <SettingsListCard>
        <ListRow
          title="Whisper"
          subtitle={subtitle}
          allowMultilineSubtitle
          chevron={false}
          onPress={download || canDownload ? changeDownload : undefined}
          testID="settings-speech-model-whisper"
          trailing={<Icon name="checkmark" size={18} className="text-primary" />}
        />
      </SettingsListCard>
      <SettingsDescription>
        {
          'Immersive Mode: when an ebook and its audiobook are linked and downloaded, they play as a readaloud, each sentence highlighted as it is read. '
        }
        {
          'The audio is matched to the text on this computer with Whisper, an on-device speech model; nothing is uploaded. It takes a moment the first time a book plays, then stays in sync.'
        }
        {canDownload && ' The speech model (160 MB) downloads the first time you read such a book.'}
      </SettingsDescription>
    </SettingsSection>
  )
}

export function PlaybackSettings() {
  const { preferences, update } = useSettings()
  const { isDefault, resetToDefaults } = usePlaybackAudio()
  const { shows } = useAdvancedSettings()
  return (
    <SettingsScreen>
      <SettingsSection
        label="Speed & audio"
        actionLabel="Reset"
        actionDisabled={isDefault}
        onPressAction={resetToDefaults}
      >
        <PlaybackControls tone="base" />
        <SettingsDescription>
          Voice Boost evens out narration loudness and makes voices clearer, without clipping.
        </SettingsDescription>
      </SettingsSection>
      {shows('listening.automaticRewind') && <AutomaticRewindSection />}
      {linkedReadalongNative && shows('listening.speechModel') && <SpeechModelSection />}
      {shows('listening.fennowMode') && (
        <SettingsSection label="Player">
          <SettingsCard>
            <SettingsSwitchRow
              label="Fennow Mode"
              checked={isFennowMode(preferences)}
              onCheckedChange={(value) => update({ name: 'fennowMode', value })}
            />
          </SettingsCard>
          <SettingsDescription>Hides chapter buttons and puts History where Bookmark is.</SettingsDescription>
        </SettingsSection>
      )}
    </SettingsScreen>
  )
}
