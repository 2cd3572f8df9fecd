import { minBy } from 'es-toolkit/array'
import type { CharacterVoicePrefs } from '#app/core/preferences/default-preferences.ts'
import { primaryLanguage } from '#app/lib/speech/sentences.ts'
import type { TtsVoice } from '#app/platform/speech/voices.ts'

export type Gender = 'male' | 'female' | 'unknown'
export type CharacterVoiceRoles = { dialogue: string; male: string | null; female: string | null }

const CHARACTER_VOICES_OFF: CharacterVoicePrefs = {
  enabled: false,
  dialogueVoiceIds: {},
  maleVoiceIds: {},
  femaleVoiceIds: {},
  analyzeAutomatically: false,
}
const OTHER_GENDER = { male: 'female', female: 'male', unknown: 'unknown' } as const

export const characterVoicePrefs = (stored?: Partial<CharacterVoicePrefs>): CharacterVoicePrefs => ({
  ...CHARACTER_VOICES_OFF,
  ...stored,
})

export const engineSupportsCharacterVoices = (engine: string): boolean =>
  ['apple', 'kokoro', 'supertonic'].includes(engine)

function voiceGender({ gender, id }: TtsVoice): Gender {
  if (gender) return gender
  if (/^([ab]f_|supertonic_f\d)/.test(id)) return 'female'
  return /^([ab]m_|supertonic_m\d)/.test(id) ? 'male' : 'unknown'
}

/** Returns the voices for a role: those on the device that speak the narrator's language. */
export function characterVoiceOptions(
  engine: string,
  narrator: TtsVoice | undefined,
  voices: readonly TtsVoice[],
): TtsVoice[] {
  if (!engineSupportsCharacterVoices(engine)) return []
  const wanted = narrator?.language ?? 'en'
  return voices.filter(
    (voice) =>
      voice.engine === engine &&
      voice.downloaded !== false &&
      voice.source !== 'personal' &&
      (engine === 'kokoro'
        ? voice.language === wanted
        : (voice.languages ?? [voice.language]).some(
            (own) => primaryLanguage(own) === primaryLanguage(wanted),
          )),
  )
}

const qualityRank = ({ quality }: TtsVoice) => (quality === 'premium' ? 0 : quality === 'enhanced' ? 1 : 2)

function defaultRoleVoice(
  options: readonly TtsVoice[],
  narratorId: string | null,
  gender: Gender,
): string | null {
  const fitting = options.filter(
    (voice) => voice.id !== narratorId && (gender === 'unknown' || voiceGender(voice) === gender),
  )
  return minBy(fitting, qualityRank)?.id ?? null
}

/** Returns null when one voice reads the book. */
export function resolveCharacterVoiceRoles({
  prefs,
  engine,
  narratorId,
  voices,
}: {
  prefs?: Partial<CharacterVoicePrefs>
  engine: string
  narratorId: string | null
  voices: readonly TtsVoice[]
}): CharacterVoiceRoles | null {
  const { enabled, dialogueVoiceIds, maleVoiceIds, femaleVoiceIds } = characterVoicePrefs(prefs)
  if (!enabled) return null
  const narrator = voices.find(({ id }) => id === narratorId)
  const options = characterVoiceOptions(engine, narrator, voices)
  const pick = (stored: CharacterVoicePrefs['maleVoiceIds'], gender: Gender) =>
    options.find(({ id }) => id === stored[engine])?.id ?? defaultRoleVoice(options, narratorId, gender)
  const dialogue =
    pick(dialogueVoiceIds, OTHER_GENDER[narrator ? voiceGender(narrator) : 'unknown']) ??
    defaultRoleVoice(options, narratorId, 'unknown')
  return dialogue
    ? { dialogue, male: pick(maleVoiceIds, 'male'), female: pick(femaleVoiceIds, 'female') }
    : null
}
