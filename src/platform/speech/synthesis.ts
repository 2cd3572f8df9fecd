import type { NarrationSentence } from '#app/lib/speech/narration-plan.ts'
import { service } from '#app/platform/bridge/device.ts'
import type { TtsVoice } from './voices.ts'

export const hostSpeech = service('speech')

/** Loads the host's engine. A failure shows at the first sentence. */
export const warmUpVoice = (): void => void hostSpeech.warmUp().catch(() => {})

/** Only those that speak on this computer: the others would send the book's text to a server. */
export const browserVoices = (): SpeechSynthesisVoice[] =>
  globalThis.speechSynthesis?.getVoices().filter(({ localService }) => localService) ?? []
export const browserVoiceId = ({ voiceURI }: SpeechSynthesisVoice): string => `browser:${voiceURI}`

/** The host's voices come first: only they can be recorded. */
export async function ttsListVoices(engine: string): Promise<TtsVoice[]> {
  if (engine !== 'apple') return []
  // the first question makes the browser load its list
  browserVoices()
  const own = await hostSpeech.listVoices()
  const others = browserVoices().map((voice) => ({
    id: browserVoiceId(voice),
    name: voice.name,
    language: voice.lang,
  }))
  return [...own, ...others].map((voice) => ({ ...voice, engine, source: 'apple' }))
}

export const ttsSynthesizeChapter = (
  href: string,
  folderUri: string,
  sentences: NarrationSentence[],
  voice: { engine: string; voiceId: string; rate: number },
) => hostSpeech.synthesizeChapter(folderUri, { href, sentences }, voice)
