import { escapeRegExp } from 'es-toolkit/string'
import { collapseSpaces, hasLetterOrNumber } from '#app/lib/speech/sentences.ts'
import type { NarrationPreferences } from './speak/voice-choice.ts'

/** A word in its written form, and how a voice should say it. */
export type SoundsLikeSwap = NarrationPreferences['soundsLike'][number]
export type NarrationCleanup = Partial<NarrationPreferences['textCleanup']> & {
  soundsLike?: readonly SoundsLikeSwap[]
}

const SOUNDS_LIKE_MAX_LENGTH = 60

export const narrationCleanup = ({ textCleanup, soundsLike }: NarrationPreferences): NarrationCleanup => ({
  ...textCleanup,
  soundsLike,
})

const tidySwapText = (text: string): string => collapseSpaces(text.replace(/[‘’]/g, "'"))

export function makeSwap(typedWord: string, typedSayAs: string): SoundsLikeSwap | null {
  const word = tidySwapText(typedWord)
  const sayAs = tidySwapText(typedSayAs)
  const fits = Math.max(word.length, sayAs.length) <= SOUNDS_LIKE_MAX_LENGTH
  return fits && sayAs && hasLetterOrNumber(word) ? { word, sayAs } : null
}

export const removeSwap = (swaps: readonly SoundsLikeSwap[], word: string): SoundsLikeSwap[] =>
  swaps.filter((swap) => swap.word.toLowerCase() !== word.toLowerCase())

export const sortSwaps = (swaps: readonly SoundsLikeSwap[]): SoundsLikeSwap[] =>
  swaps.toSorted((a, b) => a.word.localeCompare(b.word, undefined, { sensitivity: 'base' }))

export const upsertSwap = (swaps: readonly SoundsLikeSwap[], swap: SoundsLikeSwap): SoundsLikeSwap[] =>
  sortSwaps([...removeSwap(swaps, swap.word), swap])

/** Korean adds endings to a word, and the others write no spaces between two. */
const JOINS_WORDS = /[\p{scx=Hang}\p{scx=Hani}\p{scx=Hira}\p{scx=Kana}\p{sc=Thai}]/u

/** Replaces the longest first, so that "New York" is replaced before "York". */
const applySoundsLike = (text: string, swaps: readonly SoundsLikeSwap[] = []): string =>
  swaps
    .toSorted((a, b) => b.word.length - a.word.length)
    .reduce((swapped, { word, sayAs }) => {
      const pattern = escapeRegExp(tidySwapText(word)).replaceAll("'", "['’]").replaceAll(' ', '\\s+')
      if (!pattern) return swapped
      // The vowel signs of Hindi are marks
      const whole = JOINS_WORDS.test(word)
        ? pattern
        : `(?<![\\p{L}\\p{N}\\p{M}])${pattern}(?![\\p{L}\\p{N}\\p{M}])`
      return swapped.replace(new RegExp(whole, 'giu'), () => sayAs)
    }, text)

/** Returns the text to speak, or an empty text. */
export function applyTextCleanup(text: string, cleanup: NarrationCleanup): string {
  let spoken = applySoundsLike(text, cleanup.soundsLike)
  if (cleanup.normalizePossessive) spoken = spoken.replace(/(?<=[\p{L}\p{N}])['’](?=s\b)/gu, '')
  if (cleanup.simplifySeparators) spoken = collapseSpaces(spoken).replace(/ ?(?:\*{2,}|-{2,}|[–—]+) ?/g, ', ')
  spoken = collapseSpaces(spoken)
  return cleanup.skipSymbolOnlyLines && !hasLetterOrNumber(spoken) ? '' : spoken
}
