import { rmSync } from 'node:fs'
import { open } from 'node:fs/promises'
import type { NarrationSentence } from '#app/lib/speech/narration-plan.ts'
import { serveTasks } from '../task-process.ts'
import { SAMPLE_RATE, VOICES } from './engine.ts'
import { loadFlite } from './flite.ts'

/* The speech process: it answers one request at a time. */

const KILOBITS = 32
/** The MP3 encoder and decoder together put this much silence in front. */
const CODEC_DELAY_SECONDS = 1105 / SAMPLE_RATE
/** An engine's memory grows with the length of one utterance. */
const UTTERANCE = /\S.{0,500}(?=\s|$)|\S{1,500}/gs

const folder = process.argv[2]!
const engine = await loadFlite(folder)
const knownVoice = (id: string | null | undefined) => VOICES.find((voice) => voice.id === id)?.id

const tasks = {
  warmUp: () => engine.warmUp(),

  speak: (request: { text: string; voiceId: string | null; rate: number }) =>
    engine.synthesize(request.text, knownVoice(request.voiceId) ?? VOICES[0]!.id, request.rate),

  /** Writes the sentences to an MP3 file, and returns the seconds at which each is heard. */
  async record(request: { sentences: NarrationSentence[]; voiceId: string; rate: number; path: string }) {
    const { createMp3Encoder } = await import('wasm-media-encoders')
    const encoder = await createMp3Encoder()
    encoder.configure({
      sampleRate: SAMPLE_RATE,
      outputSampleRate: SAMPLE_RATE,
      channels: 1,
      bitrate: KILOBITS,
    })
    await using file = await open(request.path, 'w')
    const times: { id: string; start: number; end: number }[] = []
    let seconds = CODEC_DELAY_SECONDS
    for (const { id, text, parts } of request.sentences) {
      const start = times.length ? seconds : 0
      for (const part of parts ?? [{ text }])
        for (const utterance of part.text.match(UTTERANCE) ?? []) {
          const voiceId = knownVoice(part.voiceId) ?? request.voiceId
          // a line in another script becomes a pause: it must not cost the whole book
          const samples = await tasks.speak({
            text: /[a-z\d]/i.test(utterance) ? utterance : '',
            voiceId,
            rate: request.rate,
          })
          await file.appendFile(encoder.encode([Float32Array.from(samples, (sample) => sample / 32_768)]))
          seconds += samples.length / SAMPLE_RATE
        }
      times.push({ id, start: Number(start.toFixed(3)), end: Number(seconds.toFixed(3)) })
    }
    await file.appendFile(encoder.finalize())
    return { times, durationSeconds: ((await file.stat()).size * 8) / (KILOBITS * 1000) }
  },
}
export type SpeechTasks = typeof tasks

serveTasks(tasks)
process.on('disconnect', () => {
  rmSync(folder, { recursive: true, force: true })
  process.exit()
})
