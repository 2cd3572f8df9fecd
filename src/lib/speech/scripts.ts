/* Recognises in what letters and in what language a text is. Books name wrong ones, and a voice leaves out unknown letters. */

const LETTERS_OF: Partial<Record<string, string>> = {
  Jpan: String.raw`[\p{sc=Hani}\p{sc=Hira}\p{sc=Kana}]`,
  Hans: String.raw`\p{sc=Hani}`,
  Hant: String.raw`\p{sc=Hani}`,
  Kore: String.raw`[\p{sc=Hang}\p{sc=Hani}]`,
}
function shareIn(script: string, text: string): number {
  const letters = text.match(/\p{L}/gu)?.length ?? 0
  const own = new RegExp(LETTERS_OF[script] ?? String.raw`\p{sc=${script}}`, 'gu')
  return letters && (text.match(own)?.length ?? 0) / letters
}

/** Returns the script in which a language is written, such as "Cyrl". Serbian is written in two. */
function scriptOfLanguage(language: string): string | undefined {
  try {
    const locale = new Intl.Locale(language.replaceAll('_', '-')).maximize()
    return locale.language === 'sr' ? undefined : locale.script
  } catch {
    return undefined
  }
}

/** Returns whether most of the text is in the language's letters. A text without letters is in any. */
export function isInLettersOf(language: string, text: string): boolean {
  const script = scriptOfLanguage(language)
  return !script || !/\p{L}/u.test(text) || shareIn(script, text) > 0.5
}

const ENGLISH_WORDS =
  /\b(?:the|and|that|you|with|his|she|this|they|have|from|it|him|my|what|your|there|were|would|which|who|but|then|our|not|some|been)\b/gi
/** Shorter texts can do without these words. */
const LONG_ENOUGH = 40
/** Returns false for a text that is hardly English. Tools write "en" into books of any language. */
export function maybeEnglish(text: string): boolean {
  const letters = text.match(/\p{L}/gu)?.length ?? 0
  const words = text.match(/\p{L}+/gu)?.length ?? 0
  if (!isInLettersOf('en', text)) return false
  return letters <= LONG_ENOUGH || (text.match(ENGLISH_WORDS)?.length ?? 0) > words * 0.02
}
