import type { BookLanguage } from '#app/lib/speech/narration-plan.ts'

/** One piece of a text, and the options that its model wants. */
type SpeechRequest = { text: string; generationConfig: object }
/** The engine's settings for a voice's model. */
export type NeuralModel = {
  /** The names of its files, under the engine's names for them. */
  model: object
  /** Loads beside the model. It cuts a text into pieces, without what the voice can't read. */
  reader: Promise<
    (text: string, voiceId: string, language: BookLanguage) => SpeechRequest[] | Promise<SpeechRequest[]>
  >
}

/**
 * Cuts a text into pieces of at most so many characters, at a pause where it can, else at a space: an engine's memory grows
 * with their length. In Asian texts no space follows a pause.
 */
export function cutter(longest: number): (text: string) => string[] {
  const ends = [`$`, `(?:[.,;:!?]["')]*(?=\\s)|[、。，；：！？]["'」』]*)`, `(?=\\s)`, ``]
  const piece = new RegExp(ends.map((end) => `\\S.{0,${longest - 1}}${end}`).join('|'), 'gsu')
  return (text) => text.match(piece) ?? []
}
