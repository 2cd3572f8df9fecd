import { countBefore } from '#app/lib/collections/count-before.ts'
import type { TranscriptWord } from '#app/platform/speech/recognition.ts'

const SENTENCE_PAUSE_SECONDS = 1.5
const SENTENCE_MAX_WORDS = 45

export type DisplayWord = { text: string; start: number; end: number }
export type TranscriptSentence = DisplayWord & { id: string; trackKey: string; words: DisplayWord[] }

/** Joins punctuation that was recognised as a separate word to the word before it. */
function displayWords(words: readonly TranscriptWord[]): DisplayWord[] {
  const shown: DisplayWord[] = []
  for (const { t, s, e } of words) {
    const text = t.trim()
    const previous = shown.at(-1)
    if (previous && /^[.,!?;:…”’)\]]/.test(text)) {
      previous.text += text
      previous.end = Math.max(previous.end, e)
    } else if (text) shown.push({ text, start: s, end: e })
  }
  return shown
}

export function cutSentences(words: readonly TranscriptWord[], trackKey: string): TranscriptSentence[] {
  const sentences: TranscriptSentence[] = []
  let first = 0
  for (const [index, word] of words.entries()) {
    const next = words[index + 1]
    const ends =
      !next ||
      /[.!?…]["'”’)\]]*$/.test(word.t) ||
      index + 1 - first >= SENTENCE_MAX_WORDS ||
      next.s - word.e >= SENTENCE_PAUSE_SECONDS
    if (!ends) continue
    const start = words[first]!.s
    const shown = displayWords(words.slice(first, index + 1))
    sentences.push({
      id: `${trackKey}@${start}`,
      trackKey,
      text: shown.map(({ text }) => text).join(' '),
      start,
      end: word.e,
      words: shown,
    })
    first = index + 1
  }
  return sentences
}

/**
 * Adds new words, which are identified by their start. Returns `held` itself when there are none, so that sentences
 * aren't computed again.
 */
export function mergeWords(held: TranscriptWord[], arrived: readonly TranscriptWord[]): TranscriptWord[] {
  if (!arrived.length) return held
  return [...new Map([...held, ...arrived].map((word) => [word.s, word])).values()].toSorted(
    (a, b) => a.s - b.s,
  )
}

/** After this many seconds without a word, the last sentence is no longer the current one. */
const LONGEST_SILENCE = 20
export function isTranscribedAt(
  sentences: readonly { start: number; end: number }[],
  seconds: number,
): boolean {
  const heard = sentences[heardSentenceIndex(sentences, seconds)]
  return !!heard && seconds - heard.end < LONGEST_SILENCE
}

/** Returns -1 before the first sentence. */
export const heardSentenceIndex = (sentences: readonly { start: number }[], seconds: number): number =>
  countBefore(sentences.length, (index) => sentences[index]!.start <= seconds) - 1
