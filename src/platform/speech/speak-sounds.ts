import { browserVoiceId, browserVoices, hostSpeech } from './synthesis.ts'

/** Plays a prepared text to its end, or until the signal stops it. A further call goes on where it can. */
export type Sound = (signal: AbortSignal) => Promise<void>

let context: AudioContext | undefined

const openAudio = (): AudioContext => (context ??= new AudioContext())

export function releaseAudio(): void {
  void context?.close()
  context = undefined
}

/** A browser's own pause is unreliable, so a stopped text is spoken again from its start. */
const browserSound =
  (text: string, voice: SpeechSynthesisVoice, rate: number): Sound =>
  (signal) =>
    new Promise((resolve, reject) => {
      const utterance = Object.assign(new SpeechSynthesisUtterance(text), { voice, lang: voice.lang, rate })
      utterance.addEventListener('end', () => resolve())
      utterance.addEventListener('error', () => reject(new Error('The voice could not read this text.')))
      signal.addEventListener('abort', () => {
        resolve()
        speechSynthesis.cancel()
      })
      speechSynthesis.speak(utterance)
    })

async function hostSound(text: string, voiceId: string | null, rate: number): Promise<Sound> {
  const made = hostSpeech.synthesize(text, voiceId, rate)
  // opening the output takes a moment, which passes while the host works
  openAudio()
  const { bytes, sampleRate } = await made
  const samples = Float32Array.from(new Int16Array(bytes.slice().buffer), (sample) => sample / 32_768)
  const buffer = new AudioBuffer({ length: Math.max(1, samples.length), sampleRate })
  buffer.copyToChannel(samples, 0)
  let played = 0
  return (signal) =>
    new Promise((resolve) => {
      const output = openAudio()
      void output.resume()
      const source = new AudioBufferSourceNode(output, { buffer })
      const startedAt = output.currentTime
      source.connect(output.destination)
      source.addEventListener('ended', () => resolve())
      signal.addEventListener('abort', () => {
        played += output.currentTime - startedAt
        source.stop()
        resolve()
      })
      source.start(0, played)
    })
}

export async function prepareSound(text: string, voiceId: string | null, rate: number): Promise<Sound> {
  const voice = browserVoices().find((one) => browserVoiceId(one) === voiceId)
  return voice ? browserSound(text, voice, rate) : hostSound(text, voiceId, rate)
}
