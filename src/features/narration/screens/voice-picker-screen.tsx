import { router, Stack } from 'expo-router'
import { Fragment, useState } from 'react'
import { ActivityIndicator } from 'react-native'
import { logger } from '#app/core/logging/logger.ts'
import { narrationVoiceId, narrationVoicePatch } from '#app/features/narration/speak/voice-choice.ts'
import { canPlayVoiceSample, voiceDetail } from '#app/features/narration/speak/voice-labels.ts'
import { showAlert } from '#app/platform/display/dialogs.ts'
import type { TtsVoice } from '#app/platform/speech/voices.ts'
import { Button } from '#app/ui/controls/button.tsx'
import { Icon } from '#app/ui/icons/icon.tsx'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { SettingsScreen } from '#app/ui/settings/scaffold.tsx'
import { SettingsDescription, SettingsDivider, SettingsListCard } from '#app/ui/settings/sections.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { useNarrationPreferences, useVoices, useVoiceSample } from './hooks.ts'

const describeChoice = (voice: TtsVoice | undefined, pending: boolean) =>
  voice
    ? `Narration will use ${voice.name}${pending ? ' once you tap Use' : ''}. Tap a voice to hear it.`
    : 'Narration uses the default voice for each book’s language. Tap a voice to hear it, then tap Use.'

export function NarrationVoiceScreen() {
  const { prefs, save } = useNarrationPreferences()
  const { engine } = prefs
  const voices = useVoices(engine)
  const { sample, play } = useVoiceSample()
  const [pickedId, setPickedId] = useState<string | null>(null)
  const savedId = narrationVoiceId(prefs, engine)
  const selectedId = pickedId ?? savedId
  const selected = voices?.find(({ id }) => id === selectedId)
  const pending = selectedId !== savedId

  function pick(voice: TtsVoice) {
    setPickedId(voice.id)
    if (canPlayVoiceSample(voice)) void play({ engine, id: voice.id, language: voice.language })
    else void sample.stop()
  }
  async function saveChoice() {
    await sample.stop()
    const { error } = await save(narrationVoicePatch(engine, selectedId))
    if (!error) return router.back()
    logger.error('[tts] saving the narration voice failed', error)
    await showAlert('Couldn’t Change the Voice', 'Try again.')
  }

  return (
    <SettingsScreen>
      <Stack.Screen
        options={{
          title: 'Narration Voice',
          headerRight: () => (
            <Button
              variant="ghost"
              disabled={!pending}
              accessibilityLabel={selected ? `Use ${selected.name} for narration` : 'Use this voice'}
              onPress={saveChoice}
            >
              <Text className="text-primary font-semibold">Use</Text>
            </Button>
          ),
        }}
      />
      <SettingsDescription>
        {voices ? describeChoice(selected, pending) : 'Loading voices…'}
      </SettingsDescription>
      {!voices && <ActivityIndicator aria-hidden className="mt-4" />}
      {!!voices?.length && (
        <SettingsListCard>
          {voices.map((voice, index) => (
            <Fragment key={voice.id}>
              {index > 0 && <SettingsDivider />}
              <ListRow
                title={voice.name}
                subtitle={voiceDetail(voice)}
                allowMultilineSubtitle
                chevron={false}
                trailing={voice === selected && <Icon name="checkmark" size={18} className="text-primary" />}
                accessibilityValueText={voice === selected ? 'Selected' : undefined}
                onPress={() => pick(voice)}
              />
            </Fragment>
          ))}
        </SettingsListCard>
      )}
    </SettingsScreen>
  )
}
