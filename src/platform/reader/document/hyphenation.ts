type Hyphenate = (text: string, options: { minWordLength: number }) => string
type Patterns = { hyphenateSync: Hyphenate }

/**
 * The patterns for dividing words, by language. Loaded when a book needs a language that the browser can't hyphenate.
 */
const patterns: Record<string, () => Promise<Patterns>> = {
  ca: () => import('hyphen/ca'),
  cs: () => import('hyphen/cs'),
  da: () => import('hyphen/da'),
  de: () => import('hyphen/de'),
  el: () => import('hyphen/el'),
  en: () => import('hyphen/en'),
  es: () => import('hyphen/es'),
  et: () => import('hyphen/et'),
  fi: () => import('hyphen/fi'),
  fr: () => import('hyphen/fr'),
  hr: () => import('hyphen/hr'),
  hu: () => import('hyphen/hu'),
  it: () => import('hyphen/it'),
  la: () => import('hyphen/la'),
  lt: () => import('hyphen/lt'),
  lv: () => import('hyphen/lv'),
  nb: () => import('hyphen/nb'),
  nl: () => import('hyphen/nl'),
  pl: () => import('hyphen/pl'),
  pt: () => import('hyphen/pt'),
  ro: () => import('hyphen/ro'),
  ru: () => import('hyphen/ru'),
  sk: () => import('hyphen/sk'),
  sl: () => import('hyphen/sl'),
  sv: () => import('hyphen/sv'),
  tr: () => import('hyphen/tr'),
  uk: () => import('hyphen/uk'),
}
const undivided = 'h1, h2, h3, h4, h5, h6, nav, pre, code, kbd, samp, math, svg, table, style'
/** A hyphen in a mail or web address would look like a part of it. */
const isAddress = /@|:\/\/|www\./

/** A cache of divided words, by language. */
const divided: Record<string, Map<string, string>> = {}
const known = new Map<string, boolean>()
/** Returns whether the browser can hyphenate this language. */
function divides(language: string): boolean {
  let answer = known.get(language)
  if (answer === undefined) {
    const sample = document.createElement('div')
    sample.lang = language
    sample.textContent = 'incomprehensibilities'
    sample.style.cssText = 'position:absolute;visibility:hidden;width:4em;font:16px/16px serif;hyphens:auto'
    document.body.append(sample)
    answer = sample.offsetHeight > 20
    sample.remove()
    known.set(language, answer)
  }
  return answer
}
const languageOf = (element: Element | null) =>
  element?.closest('[lang]')?.getAttribute('lang') ?? element?.closest('[*|lang]')?.getAttribute('xml:lang')

/**
 * Lets the browser hyphenate a chapter. Many chapters leave their language to the book, so it is written into them. Where
 * the browser doesn't know the language, adds soft hyphens, although some screen readers then speak words in pieces.
 */
export async function hyphenate(chapter: Document, bookLanguage: string): Promise<void> {
  const own = languageOf(chapter.body) ?? languageOf(chapter.documentElement)
  const language = (own || bookLanguage).toLowerCase().split('-')[0]!
  const load = patterns[language]
  if (!own && bookLanguage) chapter.documentElement.lang = bookLanguage
  if (!load || !chapter.body || divides(language)) return
  const { hyphenateSync } = await load()
  const words = (divided[language] ??= new Map())
  const divide = (word: string) => {
    let parts = words.get(word)
    if (parts === undefined) {
      // Two letters alone on a line look bad
      parts = hyphenateSync(word, { minWordLength: 6 }).replace(/\u00AD(?=\p{L}{1,2}$)/u, '')
      words.set(word, parts)
    }
    return parts
  }
  const divideAll = (text: string) => text.replace(/\p{L}{6,}/gu, divide)
  const texts = chapter.createTreeWalker(chapter.body, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT, {
    acceptNode(node) {
      if (node.nodeType === Node.TEXT_NODE) return NodeFilter.FILTER_ACCEPT
      const element = node as Element
      const foreign = element.getAttribute('lang') ?? element.getAttribute('xml:lang')
      const skipped = element.matches(undivided) || (foreign && !foreign.toLowerCase().startsWith(language))
      return skipped ? NodeFilter.FILTER_REJECT : NodeFilter.FILTER_SKIP
    },
  })
  while (texts.nextNode()) {
    const text = texts.currentNode as Text
    // This text already has soft hyphens
    if (text.data.includes('\u00AD')) continue
    const data = isAddress.test(text.data)
      ? text.data.replace(/\S+/g, (run) => (isAddress.test(run) ? run : divideAll(run)))
      : divideAll(text.data)
    if (data !== text.data) text.data = data
  }
}
