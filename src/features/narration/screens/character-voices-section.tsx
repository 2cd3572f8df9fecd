import type { CharacterVoicePrefs } from '#app/core/preferences/default-preferences.ts'
import {
  characterVoiceOptions,
  characterVoicePrefs,
  engineSupportsCharacterVoices,
  resolveCharacterVoiceRoles,
} from '#app/features/narration/characters/roles.ts'
import type { NarrationPreferences } from '#app/features/narration/speak/voice-choice.ts'
import { voiceLabel } from '#app/features/narration/speak/voice-labels.ts'
import type { TtsVoice } from '#app/platform/speech/voices.ts'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ChoiceMenu } from '#app/ui/menus/choice-menu.tsx'
import { SettingsSwitchRow } from '#app/ui/settings/rows.tsx'
import { CardSection } from './card-section.tsx'
import { useModelPackages } from './engine-sections.tsx'
import { useAnalysisUnavailable } from './hooks.ts'

const ROLES = [
  { role: 'dialogue', title: 'Dialogue Voice', icon: undefined },
  { role: 'male', title: 'Male Voice', icon: 'sparkles' },
  { role: 'female', title: 'Female Voice', icon: 'sparkles' },
] as const
const INTRODUCTION = 'Dialogue in quotation marks is read in its own voice, and the narrator reads the rest.'
const HOW_TO_ANALYZE =
  'To hear men and women in their own voices, open a book, tap Aa, then Narration, and choose This Book’s Cast, then Analyze. A language model on your computer finds who says each line, and nothing leaves your computer. With Analyze Automatically on, a book is analyzed when its narration starts.'

const unsupportedText = (engine: string) =>
  engine === 'piper'
    ? 'Each Piper voice is its own download, so Piper voices can’t take turns. Choose System Voices, Kokoro or Supertonic to hear character voices.'
    : 'Character voices work with System Voices, Kokoro and Supertonic. Choose one of those to hear them.'

export function CharacterVoiceMenuRow({
  options,
  selectedId,
  none,
  onSelect,
  ...row
}: {
  title: string
  subtitle: string
  icon?: string
  options: readonly TtsVoice[]
  selectedId: string | null
  /** The title of a first item that means no voice of its own. */
  none?: string
  onSelect: (voiceId: string | null) => void
}) {
  if (!options.length) return <ListRow {...row} allowMultilineSubtitle chevron disabled />
  const items = [
    ...(none ? [{ value: null, label: none }] : []),
    ...options.map((voice) => ({ value: voice.id, label: voiceLabel(voice) })),
  ]
  return (
    <ChoiceMenu
      accessibilityLabel={`${row.title}, ${row.subtitle}`}
      options={items}
      selected={selectedId}
      onSelect={onSelect}
    >
      <ListRow {...row} allowMultilineSubtitle chevron />
    </ChoiceMenu>
  )
}

export function CharacterVoicesSection({
  prefs: { engine, characterVoices },
  voices,
  narrator,
  onChange,
  onOpenBookCast,
}: {
  prefs: NarrationPreferences
  voices: readonly TtsVoice[]
  narrator?: TtsVoice
  onChange: (change: Partial<NarrationPreferences>) => void
  onOpenBookCast?: () => void
}) {
  const prefs = characterVoicePrefs(characterVoices)
  const unavailable = useAnalysisUnavailable(prefs.enabled)
  const supported = engineSupportsCharacterVoices(engine)
  const active = prefs.enabled && supported
  // Only the cast's page can delete the language model
  const hasModel = useModelPackages().packages.some(({ engine: ofEngine, present }) => !ofEngine && present)
  const options = characterVoiceOptions(engine, narrator, voices)
  const roles = resolveCharacterVoiceRoles({ prefs, engine, narratorId: narrator?.id ?? null, voices })
  const change = (fields: Partial<CharacterVoicePrefs>) =>
    onChange({ characterVoices: { ...prefs, ...fields } })
  const explanation = supported ? (unavailable ?? HOW_TO_ANALYZE) : unsupportedText(engine)

  return (
    <CardSection
      label="Character Voices"
      note={prefs.enabled ? `${INTRODUCTION}\n\n${explanation}` : INTRODUCTION}
    >
      <SettingsSwitchRow
        label="Character Voices"
        checked={prefs.enabled}
        onCheckedChange={(enabled) => change({ enabled })}
      />
      {(active || hasModel) && onOpenBookCast && (
        <ListRow
          title="This Book’s Cast"
          subtitle="Check who is speaking and give each character a voice"
          allowMultilineSubtitle
          icon="sparkles"
          onPress={onOpenBookCast}
        />
      )}
      {active &&
        ROLES.map(({ role, ...row }) => {
          const voice = options.find(({ id }) => id === roles?.[role])
          const field = `${role}VoiceIds` as const
          return (
            <CharacterVoiceMenuRow
              key={role}
              {...row}
              subtitle={voice ? voiceLabel(voice) : 'Choose a voice'}
              options={options}
              selectedId={voice?.id ?? null}
              onSelect={(id) => id && change({ [field]: { ...prefs[field], [engine]: id } })}
            />
          )
        })}
      {active && (
        <SettingsSwitchRow
          label="Analyze Automatically"
          checked={prefs.analyzeAutomatically}
          onCheckedChange={(analyzeAutomatically) => change({ analyzeAutomatically })}
        />
      )}
    </CardSection>
  )
}
