import { syncErrorMessage } from '#app/lib/error-text.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import { type NarrationSentence, NO_VOICE_FOR_LANGUAGE } from '#app/lib/speech/narration-plan.ts'
import { primaryLanguage } from '#app/lib/speech/sentences.ts'
import { prepareSound, releaseAudio, type Sound } from './speak-sounds.ts'
import { openBookText } from './speak-text.ts'
import { hostSpeech, ttsListVoices } from './synthesis.ts'
import type { NarrationEngine, SpeakVoice } from './voices.ts'

export type SpeakUtterance = NarrationSentence
type SpeakEvents = {
  speakSentenceStarted: { id: string }
  speakSentenceFinished: { id: string; failed?: boolean; message?: string }
  /** These three come from a system's media controls and from car audio: on a computer, never. */
  speakStateChanged: { playing: boolean }
  speakRemoteCommand: { skip: number }
  speakTakenOver: undefined
}
type Queued = { id: string; sounds: Promise<Sound[]>; started: boolean }
type State = {
  text: Awaited<ReturnType<typeof openBookText>> | null
  voiceId: string | null
  rate: number
  queue: Queued[]
  paused: boolean
  /** Stops the loop that speaks the queue, while there is one. */
  speaking: AbortController | null
}

const state: State = { text: null, voiceId: null, rate: 1, queue: [], paused: false, speaking: null }
const listeners: { [E in keyof SpeakEvents]: Set<(record: SpeakEvents[E]) => void> } = {
  speakSentenceStarted: new Set(),
  speakSentenceFinished: new Set(),
  speakStateChanged: new Set(),
  speakRemoteCommand: new Set(),
  speakTakenOver: new Set(),
}
const emit = <E extends keyof SpeakEvents>(event: E, record: SpeakEvents[E]) =>
  listeners[event].forEach((listener) => listener(record))

async function speakUtterance(utterance: Queued, signal: AbortSignal): Promise<void> {
  const sounds = await utterance.sounds
  if (!signal.aborted && !utterance.started) {
    utterance.started = true
    emit('speakSentenceStarted', { id: utterance.id })
  }
  while (sounds[0] && !signal.aborted) {
    await sounds[0](signal)
    if (!signal.aborted) sounds.shift()
  }
}

async function speakQueue(): Promise<void> {
  while (!state.speaking && !state.paused && state.queue[0]) {
    const utterance = state.queue[0]
    const { signal } = (state.speaking = new AbortController())
    const failure = await speakUtterance(utterance, signal).catch((error: unknown) => ({
      failed: true,
      message: syncErrorMessage(error),
    }))
    if (signal.aborted) return
    state.speaking = null
    state.queue.shift()
    emit('speakSentenceFinished', { id: utterance.id, ...failure })
  }
}

function silence(): void {
  state.speaking?.abort()
  state.speaking = null
}

/** The chosen voice; without one, the first of the language. */
async function chooseVoice({ engine, voiceId, language }: SpeakVoice) {
  const voices = await ttsListVoices(engine)
  if (!voices.length) throw new Error('This voice isn’t ready on this device.')
  const wanted = primaryLanguage(language ?? state.text?.language ?? '')
  const voice =
    voices.find(({ id }) => id === voiceId) ??
    voices.find((one) => ['', 'und', 'eng', primaryLanguage(one.language)].includes(wanted))
  if (!voice) throw new Error(NO_VOICE_FOR_LANGUAGE)
  return voice
}

/** Speaks an open book, or any text, in a voice of the host or of the browser. */
export const readiumSpeak = {
  async openText(bookUuid: string, from: Locator, _fromSelection: boolean): Promise<void> {
    // a failure to load shows at the first sentence
    hostSpeech.warmUp().catch(() => {})
    state.text = await openBookText(bookUuid, from)
  },
  nextBlocks: async (count: number) => (await state.text?.nextBlocks(count)) ?? { blocks: [], done: true },

  async start(request: SpeakVoice): Promise<{ engine: NarrationEngine; voiceName: string }> {
    const { id, engine, name } = await chooseVoice(request)
    state.voiceId = id
    state.rate = request.rate
    return { engine, voiceName: name }
  },
  /** Synthesis begins at once, so that each sentence is ready when the one before it ends. */
  async enqueue(utterances: SpeakUtterance[]): Promise<void> {
    for (const { id, text, parts = [{ text }] } of utterances) {
      const sounds = Promise.all(
        parts.map((part) => prepareSound(part.text, part.voiceId ?? state.voiceId, state.rate)),
      )
      // a failure is reported in its turn, or never when the queue is cleared
      sounds.catch(() => {})
      state.queue.push({ id, sounds, started: false })
    }
    void speakQueue()
  },
  async clearQueue(): Promise<void> {
    silence()
    state.queue = []
  },
  async pause(): Promise<void> {
    state.paused = true
    silence()
  },
  async resume(): Promise<void> {
    state.paused = false
    void speakQueue()
  },
  async setRate(rate: number): Promise<void> {
    state.rate = rate
  },
  /** `release` gives the audio output back. */
  async stop(release: boolean): Promise<void> {
    silence()
    Object.assign(state, { queue: [], paused: false, text: null })
    if (release) releaseAudio()
  },
  isEngineAvailable: async (engine: NarrationEngine): Promise<boolean> => engine === 'apple',
  addListener<E extends keyof SpeakEvents>(event: E, listener: (record: SpeakEvents[E]) => void) {
    listeners[event].add(listener)
    return { remove: () => void listeners[event].delete(listener) }
  },
}
export type SpeakModule = typeof readiumSpeak
