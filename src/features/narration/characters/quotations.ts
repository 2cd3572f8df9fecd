import { hasLetterOrNumber, type TextRange } from '#app/lib/speech/sentences.ts'

/**
 * The characters that end a quotation, by the one that began it. Languages differ: “so”, ”so”, „so“, «so», »so«, »so»
 * and 「so」.
 */
const DOUBLE = new Map([
  ['“', '”»"'],
  ['„', '“”»"'],
  ['«', '”»"'],
  ['»', '«»'],
  ['”', '”'],
  ['"', '”»"'],
  ['「', '」'],
  ['『', '』'],
])
const SINGLE = new Map([['‘', '’']])
const isWordAt = (text: string, at: number) => hasLetterOrNumber(text.charAt(at))
function opensAt(text: string, at: number): boolean {
  // After a letter or number, it means inches, or is a closing mark
  if (text[at] === '"') return !isWordAt(text, at - 1)
  // These end a quotation in most languages
  return !'»”'.includes(text[at]!) || (/^\s?$/.test(text.charAt(at - 1)) && /\S/.test(text.charAt(at + 1)))
}

/**
 * Returns the quotations of a paragraph including their marks. They can't be nested, and an unclosed one extends to the
 * end.
 */
export function findQuotations(text: string): TextRange[] {
  const doubles = text.match(/[“„«「『]|(?<=^|[\s([{—–-])"/g)?.length ?? 0
  const singles = text.match(/‘/g)?.length ?? 0
  const pairs = singles > doubles ? SINGLE : DOUBLE
  const quotations: TextRange[] = []
  let open: { start: number; closing: string } | null = null
  for (let at = 0; at < text.length; at++) {
    const mark = text[at]!
    const closing = pairs.get(mark)
    if (!open) {
      if (closing && opensAt(text, at)) open = { start: at, closing }
      // Before a letter, it is an apostrophe
    } else if (open.closing.includes(mark) && !(mark === '’' && isWordAt(text, at + 1))) {
      quotations.push({ start: open.start, end: at + 1 })
      open = null
    }
  }
  return open ? [...quotations, { start: open.start, end: text.length }] : quotations
}

export const quotationWords = (quotation: string): string =>
  quotation
    .replace(/^[“”„«»‘"「『]/, '')
    .replace(/[”“»«’"」』]$/, '')
    .trim()

/** A phrase in a script without spaces, and often without a full stop. Short ones, such as 「はい」, are in hiragana. */
const ASIAN_PHRASE = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]{6}|\p{Script=Hiragana}{2}/u
/** Returns false for a name or a term in quotation marks. */
export function isSpeech(quotation: string): boolean {
  const words = quotationWords(quotation)
  return (
    hasLetterOrNumber(words) &&
    (/[.,!?…;:—–。、，；：！？-]$/.test(words) || words.split(/\s+/).length >= 4 || ASIAN_PHRASE.test(words))
  )
}

export const wordsOnly = (text: string): string => text.replace(/[^\p{L}\p{N}]+/gu, ' ').trim()

/** Returns the key of a quotation in a saved analysis. */
export const quotationKey = (quotation: string): string =>
  wordsOnly(quotationWords(quotation).toLowerCase().normalize('NFKD'))
