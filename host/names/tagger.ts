import nlp from 'compromise'
import { memoize } from 'es-toolkit/function'
import model from 'wink-eng-lite-web-model'
import winkNLP from 'wink-nlp'
import {
  AFTER_PERSON,
  BEFORE_PERSON,
  BEFORE_PLACE,
  HONORIFICS,
  NOT_NAMES,
  ORG_WORDS,
  PARTICLES,
  PLACE_PREFIXES,
  PLACE_WORDS,
  RANKS,
} from './words.ts'

export type EntityKind = 'person' | 'place' | 'org'
/** `start` and `end` are string indices into the tagged text. */
export type EntityTag = { surface: string; kind: EntityKind; start: number; end: number }

type Token = {
  text: string
  /** In lower case, without the full stop of an abbreviation. */
  word: string
  start: number
  end: number
  partOfSpeech: string
  /** The first word of a sentence has a capital anyway. */
  opensSentence: boolean
}
/** A run of capitalised words, with the words on either side. */
type Mention = {
  tokens: Token[]
  surface: string
  titled: boolean
  before: string
  after: string
  afterPartOfSpeech: string
}

const wink = winkNLP(model, ['pos'])
const FUNCTION_WORDS = new Set(['ADP', 'AUX', 'CCONJ', 'DET', 'INTJ', 'PART', 'PRON', 'SCONJ'])

const isCapitalised = ({ text }: Token) => /^\p{Lu}/u.test(text)
const isAllCapitals = (text: string) => !/\p{Ll}/u.test(text) && /^\p{Lu}.*\p{Lu}/su.test(text)
const isInitial = ({ text }: Token) => /^\p{Lu}\.$/u.test(text)
const isTitle = ({ word }: Token) => HONORIFICS.has(word) || RANKS.has(word)

const emptyDocument = wink.readDoc('')
const isDictionaryWord = (word: string) => !emptyDocument.isOOV(word)

/** What the lexicon knows of a name by itself. */
const lookUp = memoize((name: string): EntityKind | 'other' | null => {
  const phrase = nlp(name)
  const isAll = (tag: string) => phrase.has(`^${tag}+$`)
  if (isAll('#Demonym') || isAll('#WeekDay') || isAll('#Holiday')) return 'other'
  if (phrase.has('^#FirstName')) return 'person'
  if (isAll('#Place')) return 'place'
  if (isAll('#Organization')) return 'org'
  return isAll('#Person') ? 'person' : null
})

function tokenize(text: string): Token[] {
  const read = wink.readDoc(text).tokens()
  // oxlint-disable-next-line typescript/unbound-method -- the library recognises its helpers by identity
  const partsOfSpeech = read.out(wink.its.pos)
  const tokens: Token[] = []
  let cursor = 0
  for (const [index, value] of read.out().entries()) {
    const start = text.indexOf(value, cursor)
    if (start < 0 || !value.trim()) continue
    const previous = tokens.at(-1)
    const opensSentence =
      !previous ||
      text.slice(cursor, start).includes('\n') ||
      (!/[\p{L}\d,;&-]$/u.test(previous.text) && !isTitle(previous) && !isInitial(previous))
    cursor = start + value.length
    const stem = value.replace(/(?<=.)['’]s$/, '')
    const word = stem.toLowerCase().replace(/\.$/, '')
    const end = start + stem.length
    tokens.push({ text: stem, word, start, end, partOfSpeech: partsOfSpeech[index]!, opensSentence })
    if (end < cursor)
      tokens.push({
        text: "'s",
        word: "'s",
        start: end,
        end: cursor,
        partOfSpeech: 'PART',
        opensSentence: false,
      })
  }
  return tokens
}

/** Returns a function that tells whether a word belongs to a name, by how the whole text spells it. */
function nameWordTest(tokens: readonly Token[]): (token: Token) => boolean {
  const byWord = (some: Token[]) => Map.groupBy(some, ({ word }) => word)
  const capitalised = byWord(tokens.filter((token) => isCapitalised(token) && !token.opensSentence))
  const plain = byWord(tokens.filter((token) => !isCapitalised(token)))
  return (token) => {
    if (!isCapitalised(token) || /^I\b/.test(token.text) || NOT_NAMES.has(token.word)) return false
    if (isAllCapitals(token.text)) return !isDictionaryWord(token.word) && lookUp(token.text) === 'org'
    if (isTitle(token) || isInitial(token)) return true
    if (FUNCTION_WORDS.has(token.partOfSpeech)) return false
    if (!token.opensSentence) return true
    const [asName, asWord] = [capitalised.get(token.word)?.length ?? 0, plain.get(token.word)?.length ?? 0]
    if (asName || asWord) return asName > asWord
    return token.partOfSpeech === 'PROPN' && (!isDictionaryWord(token.word) || !!lookUp(token.text))
  }
}

function findMentions(text: string, tokens: readonly Token[]): Mention[] {
  const isNameWord = nameWordTest(tokens)
  const continuesName = (token?: Token) => !!token && !token.opensSentence && isNameWord(token)
  const joins = (index: number) => {
    const { word, start } = tokens[index]!
    const last = tokens[index - 1]!
    if (word === '-') return start === last.end
    return PARTICLES.has(word) || (word === 'of' && (PLACE_WORDS.has(last.word) || ORG_WORDS.has(last.word)))
  }
  const mentions: Mention[] = []
  for (let first = 0; first < tokens.length; first++) {
    if (!isNameWord(tokens[first]!)) continue
    let next = first + 1
    while (next < tokens.length) {
      if (continuesName(tokens[next])) next++
      else if (joins(next) && continuesName(tokens[next + 1])) next += 2
      else break
    }
    const run = tokens.slice(first, next)
    // "Captain Vane" and "Vane" are one person, while "Mr. Vane" and "Mrs. Vane" are two
    const name = run.slice(run.findIndex(({ word }) => !RANKS.has(word)))
    if (name.some((token) => !isTitle(token) && token.word.length > 1))
      mentions.push({
        tokens: name,
        surface: text.slice(name[0]!.start, name.at(-1)!.end).replace(/(?<=\p{Ll})\.$/u, ''),
        titled: isTitle(run[0]!),
        before: tokens[first - 1]?.word ?? '',
        after: tokens[next]?.word.replace('’', "'") ?? '',
        afterPartOfSpeech: tokens[next]?.partOfSpeech ?? '',
      })
    first = next - 1
  }
  return mentions
}

/** Judges all mentions of one name together. Null: not a person, place or organisation. */
function classify(
  mentions: readonly Mention[],
  plainWords: ReadonlySet<string>,
  isPlace: (word: string) => boolean,
): EntityKind | null {
  const { surface, tokens } = mentions[0]!
  const words = tokens.map(({ word }) => word)
  const count = (test: (mention: Mention) => boolean) => mentions.filter(test).length
  // "Harbour Bank", "Bank of Harbour"
  const hasHead = (heads: ReadonlySet<string>) =>
    words.length > 1 && heads.has(words.at(words.includes('of') ? words.indexOf('of') - 1 : -1)!)
  if (hasHead(ORG_WORDS)) return 'org'
  if (count(({ titled }) => titled)) return 'person'
  if (
    hasHead(PLACE_WORDS) ||
    (words.length > 1 && PLACE_PREFIXES.has(words[0]!)) ||
    surface.endsWith('shire')
  )
    return 'place'

  const known = lookUp(surface)
  if (known === 'other') return null
  const asPerson = count(({ before, after }) => BEFORE_PERSON.has(before) || AFTER_PERSON.has(after))
  const asPlace = count(({ before, after }) => BEFORE_PLACE.has(before) && after !== "'s")
  const afterArticle = count(({ before }) => /^(the|an?|this|that|these|those)$/.test(before))
  const isCommon = words.every((word) => plainWords.has(word) || isDictionaryWord(word))
  if (known === 'person') return asPlace > asPerson + 1 && asPlace * 2 > mentions.length ? 'place' : known
  if (known) return asPerson > asPlace + 1 ? 'person' : known
  // "Old Spain" is a place and "Iceland Whales" no name. As people, they would make a person of the place too
  if (words.length > 1 && !asPerson && tokens.some(({ text }) => isPlace(text)))
    return isPlace(tokens.at(-1)!.text) ? 'place' : null
  // A rare word that only ever opens a sentence: "Avast, there!"
  if (
    words.length === 1 &&
    !asPerson &&
    mentions.every(
      (mention) => mention.tokens[0]!.opensSentence && !/VERB|AUX/.test(mention.afterPartOfSpeech),
    )
  )
    return null
  // Ordinary words with a capital: a heading, an emphasis, a thing
  if (isCommon && (words.length > 1 ? !asPerson && !asPlace : asPerson + asPlace < 2)) return null
  // Nobody is called "the Vane": that is a ship, a people or a river
  if (afterArticle * 2 > mentions.length) return null
  // Weaker signs of a place: "from Saltby", "a Saltby boat"
  const asOrigin = count(
    ({ before, afterPartOfSpeech }) => before === 'from' || before === 'to' || afterPartOfSpeech === 'NOUN',
  )
  return asPlace > asPerson || (!asPerson && asOrigin * 2 > mentions.length) ? 'place' : 'person'
}

/** Finds the people, places and organisations in English prose, in the order of the text. */
export function tagNames(text: string): EntityTag[] {
  const tokens = tokenize(text)
  const plainWords = new Set(tokens.filter((token) => !isCapitalised(token)).map(({ word }) => word))
  const mentions = findMentions(text, tokens)
  const kinds = new Map<string, EntityKind | null>()
  const isPlace = (word: string) => (kinds.get(word) ?? lookUp(word)) === 'place'
  // Short names first, as longer ones are judged by them
  const byLength = mentions.toSorted((a, b) => a.tokens.length - b.tokens.length)
  for (const [surface, same] of Map.groupBy(byLength, (mention) => mention.surface))
    kinds.set(surface, classify(same, plainWords, isPlace))
  return mentions.flatMap(({ surface, tokens: [first] }) => {
    const kind = kinds.get(surface)
    return kind ? { surface, kind, start: first!.start, end: first!.start + surface.length } : []
  })
}
