/** Browsers have no dictionary of their own: a free one opens beside the app. Only a tap may call this. */
export function lookupDictionary(word: string): void {
  const language = navigator.language.split('-')[0]
  const address = `https://${language}.wiktionary.org/w/index.php?search=${encodeURIComponent(word.trim())}`
  window.open(address, '_blank', 'noopener,noreferrer')
}
