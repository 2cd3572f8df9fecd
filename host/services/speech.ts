import type { NarrationChapterFile } from '#app/lib/speech/narration-plan.ts'
import { pathOf } from '../files/paths.ts'
import { narrateChapter, requireSystemEngine } from '../speech/chapter.ts'
import { SAMPLE_RATE, VOICES } from '../speech/engine.ts'
import { createSpeechProcess } from '../speech/speech-process.ts'

// Apart, so that a sentence never waits behind a chapter
const sentences = createSpeechProcess()
const chapters = createSpeechProcess()

export const listVoices = () => VOICES

/** Loads the engine ahead of the first sentence. */
export async function warmUp(): Promise<void> {
  await sentences.run('warmUp', undefined)
}

/** `bytes` holds 16-bit mono samples. */
export async function synthesize(text: string, voiceId: string | null, rate: number) {
  const { buffer, byteOffset, byteLength } = await sentences.run('speak', { text, voiceId, rate })
  return { sampleRate: SAMPLE_RATE, bytes: new Uint8Array(buffer, byteOffset, byteLength).slice() }
}

export async function synthesizeChapter(
  folderUri: string,
  chapter: NarrationChapterFile,
  { engine, ...voice }: { engine: string; voiceId: string; rate: number },
) {
  requireSystemEngine(engine)
  return narrateChapter(chapters, pathOf(folderUri), chapter, voice)
}
