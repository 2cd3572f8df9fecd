/** Every engine answers with mono samples at this rate. */
export const SAMPLE_RATE = 16_000

export type EngineVoice = { id: string; name: string; language: string; gender: 'male' | 'female' }

/** Runs in the speech process, where it may block or crash. */
export type SpeechEngine = {
  /** Does ahead of time whatever would delay the first text. */
  warmUp: () => Promise<void>
  /** Throws when the engine can't read the text. `rate` 1 is the normal speed. */
  synthesize: (text: string, voiceId: string, rate: number) => Promise<Int16Array>
}

/** The first one reads when the chosen voice is not the host's, as a voice of the browser is not. */
export const VOICES: readonly EngineVoice[] = [
  { id: 'flite:slt', name: 'Stella', language: 'en-US', gender: 'female' },
  { id: 'flite:rms', name: 'Richard', language: 'en-US', gender: 'male' },
  { id: 'flite:awb', name: 'Alan', language: 'en-GB', gender: 'male' },
  { id: 'flite:kal16', name: 'Kevin', language: 'en-US', gender: 'male' },
]
