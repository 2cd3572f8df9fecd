import { hasLetterOrNumber, type TextRange } from '#app/lib/speech/sentences.ts'

type Marks = { opens: (text: string, at: number) => boolean; closes: (text: string, at: number) => boolean }

const isWordAt = (text: string, at: number) => hasLetterOrNumber(text.charAt(at))
const DOUBLE: Marks = {
  opens: (text, at) => '“„«'.includes(text[at]!) || (text[at] === '"' && !isWordAt(text, at - 1)),
  closes: (text, at) => '”»"'.includes(text[at]!),
}
const SINGLE: Marks = {
  opens: (text, at) => text[at] === '‘',
  // before a letter it is an apostrophe
  closes: (text, at) => text[at] === '’' && !isWordAt(text, at + 1),
}

/** The quotations of a paragraph with their marks. They don't nest, and one left open runs to the end. */
export function findQuotations(text: string): TextRange[] {
  const doubles = text.match(/[“„«]|(?<=^|[\s([{—–-])"/g)?.length ?? 0
  const singles = text.match(/‘/g)?.length ?? 0
  if (!doubles && !singles) return []
  const { opens, closes } = singles > doubles ? SINGLE : DOUBLE
  const quotations: TextRange[] = []
  let start: number | null = null
  for (let at = 0; at < text.length; at++)
    if (start === null) {
      if (opens(text, at)) start = at
    } else if (closes(text, at)) {
      quotations.push({ start, end: at + 1 })
      start = null
    }
  return start === null ? quotations : [...quotations, { start, end: text.length }]
}

export const quotationWords = (quotation: string): string =>
  quotation
    .replace(/^[“„«‘"]/, '')
    .replace(/[”»’"]$/, '')
    .trim()

/** False for a name or a term in quotation marks. */
export function isSpeech(quotation: string): boolean {
  const words = quotationWords(quotation)
  return hasLetterOrNumber(words) && (/[.,!?…;:—–-]$/.test(words) || words.split(/\s+/).length >= 4)
}

export const wordsOnly = (text: string): string => text.replace(/[^\p{L}\p{N}]+/gu, ' ').trim()

/** The key under which a saved analysis finds the same words again. */
export const quotationKey = (quotation: string): string =>
  wordsOnly(quotationWords(quotation).toLowerCase().normalize('NFKD'))
