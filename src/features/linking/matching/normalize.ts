import { decodeReferences } from '#app/lib/markup.ts'

/* Sources write the same title or name in different ways. These functions return forms that can be compared. */

const KEY_MEMO_LIMIT = 60_000
/** Caches results, as a pass computes the same forms many times. The cache is emptied when it is full. */
export function memoizeText(compute: (text: string) => string) {
  const known = new Map<string, string>()
  return (text: string): string => {
    let form = known.get(text)
    if (form === undefined) {
      if (known.size >= KEY_MEMO_LIMIT) known.clear()
      known.set(text, (form = compute(text)))
    }
    return form
  }
}

/** Returns lower-case ASCII words with single spaces. Letters of other scripts count as separators. */
export const normalizeText = memoizeText((text) =>
  decodeReferences(text)
    .replaceAll('&', ' and ')
    .normalize('NFD')
    .toLowerCase()
    .replace(/[\u0300-\u036f'’]/g, '')
    .replace(/[^a-z0-9]+/g, ' ')
    .trim(),
)

export const wordsOf = (text: string): string[] => normalizeText(text).split(' ').filter(Boolean)

/** Splits a title at its separators. Entities are decoded first: the semicolon of "&amp;" separates nothing. */
export const segmentsOf = (title: string): string[] => decodeReferences(title).split(/[:;()–—[\]]| - /)

/** Returns the title before its subtitle or first bracket. */
export const coreTitle = memoizeText((title) => normalizeText(title.split(/[:(–—]| - /, 1)[0]!))
/** Returns the same form for "Smith, Anna" and "Anna Smith". */
export const normalizeAuthor = memoizeText((name) => normalizeText(name.split(',').toReversed().join(' ')))

/** Separates a name that stands for several people, such as "Anna Smith & Bo Lee". "Smith, Anna" stays one name. */
export function separateNames(name: string): string[] {
  const names = decodeReferences(name)
    .replace(/\s+/g, ' ')
    .split(/ ?[,;&] ?| and /i)
  return names.every((each) => each.includes(' ')) ? names : [name]
}

const NUMBER_WORDS =
  'zero one two three four five six seven eight nine ten eleven twelve thirteen fourteen fifteen sixteen seventeen eighteen nineteen twenty'.split(
    ' ',
  )
const ROMAN_NUMERAL = /^(?=.)x{0,3}(ix|iv|v?i{0,3})$/

export const isDigits = (word: string): boolean => /^\d+$/.test(word)
/** Returns whether a word is a Roman numeral. Single letters aren't: they could be words of the title. */
export const isRomanIndex = (word: string): boolean => word.length >= 2 && ROMAN_NUMERAL.test(word)
export const isNumberToken = (word: string): boolean =>
  isDigits(word) || ROMAN_NUMERAL.test(word) || NUMBER_WORDS.includes(word)

function romanValue(word: string): number {
  const values = Array.from(word, (letter) => ({ i: 1, v: 5, x: 10 })[letter] ?? 0)
  return values.reduce((sum, value, index) => sum + (value < (values[index + 1] ?? 0) ? -value : value), 0)
}

/** Returns the numbers that can be a volume's, which years can't. */
export const indexNumbers = (text: string): number[] =>
  wordsOf(text).flatMap((word) => {
    if (isDigits(word)) return Number(word) < 1000 ? [Number(word)] : []
    return isRomanIndex(word) ? [romanValue(word)] : []
  })

/** Returns every number, written in digits or words. */
export const titleNumbers = (title: string): Set<number> =>
  new Set(
    wordsOf(title).flatMap((word) =>
      NUMBER_WORDS.includes(word) ? [NUMBER_WORDS.indexOf(word)] : (word.match(/\d+/g) ?? []).map(Number),
    ),
  )
