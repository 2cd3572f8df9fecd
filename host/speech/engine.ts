import type { BookLanguage } from '#app/lib/speech/narration-plan.ts'
import type { TtsVoice } from '#app/platform/speech/voices.ts'

export type EngineVoice = Pick<TtsVoice, 'id' | 'name' | 'language' | 'languages' | 'gender'>

/** Runs in the speech process, where it may block or crash. */
export type SpeechEngine = {
  /** The voices' samples a second, in mono. */
  sampleRate: 16_000 | 22_050 | 24_000 | 44_100
  /** Does ahead of time whatever would delay the first text. */
  warmUp: (voiceId: string) => Promise<void>
  /**
   * Returns nothing for a text of which the engine can read no letter. `rate` 1 is the normal speed, and the only one
   * of a neural voice.
   */
  synthesize: (text: string, voiceId: string, rate: number, language?: BookLanguage) => Promise<Int16Array>
}

/** The first one reads when the chosen voice is not the host's, as a voice of the browser is not. */
export const BUILT_IN_VOICES: readonly EngineVoice[] = [
  { id: 'flite:slt', name: 'Stella', language: 'en-US', gender: 'female' },
  { id: 'flite:rms', name: 'Richard', language: 'en-US', gender: 'male' },
  { id: 'flite:awb', name: 'Alan', language: 'en-GB', gender: 'male' },
  { id: 'flite:kal16', name: 'Kevin', language: 'en-US', gender: 'male' },
]
