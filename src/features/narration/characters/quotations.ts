import { hasLetterOrNumber, type TextRange } from '#app/lib/speech/sentences.ts'

/** What ends a quotation, by the mark that began it. Languages differ: “so”, ”so”, „so“, «so», »so«, »so» and 「so」. */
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
  // after a letter or number it stands for inches, or ends something
  if (text[at] === '"') return !isWordAt(text, at - 1)
  // these end a quotation in most languages
  return !'»”'.includes(text[at]!) || (/^\s?$/.test(text.charAt(at - 1)) && /\S/.test(text.charAt(at + 1)))
}

/** The quotations of a paragraph with their marks. They don't nest, and one left open runs to the end. */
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
      // before a letter it is an apostrophe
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

/** Without spaces, and often without a full stop. */
const ASIAN_PHRASE = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]{6}/u
/** False for a name or a term in quotation marks. */
export function isSpeech(quotation: string): boolean {
  const words = quotationWords(quotation)
  return (
    hasLetterOrNumber(words) &&
    (/[.,!?…;:—–。、！？-]$/.test(words) || words.split(/\s+/).length >= 4 || ASIAN_PHRASE.test(words))
  )
}

export const wordsOnly = (text: string): string => text.replace(/[^\p{L}\p{N}]+/gu, ' ').trim()

/** The key under which a saved analysis finds the same words again. */
export const quotationKey = (quotation: string): string =>
  wordsOnly(quotationWords(quotation).toLowerCase().normalize('NFKD'))
