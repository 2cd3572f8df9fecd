import type { TranscriptWord } from '#app/platform/speech/recognition.ts'

/** A few seconds of a track that were recognised ahead of their whole minute. */
export type Excerpt = { track: string; from: number; to: number; words: TranscriptWord[] }

/** The words of all excerpts that begin from one second up to another. */
export const excerptWords = (
  excerpts: readonly Excerpt[],
  track: string,
  from: number,
  to: number,
): TranscriptWord[] =>
  excerpts
    .filter((excerpt) => excerpt.track === track)
    .flatMap(({ words }) => words)
    .filter(({ s }) => s >= from && s < to)
    .toSorted((a, b) => a.s - b.s)

const lettersOf = (word: string) => word.toLowerCase().replace(/[^\p{L}\p{N}]/gu, '')

/** Each recognition times a word a little differently, so a word at the excerpt's edge may lie just outside it. */
function holdsWord({ from, to, words }: Excerpt, { t, s, e }: TranscriptWord): boolean {
  if (to < s - 1 || from > e + 1) return false
  const middle = (s + e) / 2
  if (from <= middle && middle < to) return true
  return words.some((other) => Math.abs(other.s - s) < 0.8 && lettersOf(other.t) === lettersOf(t))
}

/** The words of a newer recognition that no excerpt holds already. */
export const withoutExcerptWords = (
  excerpts: readonly Excerpt[],
  track: string,
  words: readonly TranscriptWord[],
): TranscriptWord[] =>
  words.filter((word) => !excerpts.some((excerpt) => excerpt.track === track && holdsWord(excerpt, word)))
