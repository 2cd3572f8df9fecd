import { comparableText, plainLetters } from './comparable-text.ts'

/* Reads the numbers by which titles and file names count: "Book 2", "Segunda parte", "Глава IV". */

/** Titles are also compared without their accents. */
const inBothSpellings = (words: string) =>
  [...new Set(`${words}|${plainLetters(words)}`.split('|'))].join('|')

/*
 * What is counted, in the words of other languages, for regular expressions. Volumes and books are books of their own;
 * parts, discs and chapters belong to one.
 */
export const VOLUMES = inBothSpellings('band|bd|tome|tomo|tom|том|т|cilt|tập|kötet|bind|جلد|כרך|เล่ม')
export const BOOKS = 'buch|livre|libro|книга|кн'
export const PARTS = inBothSpellings(
  'teil|parte|partie|część|cz|deel|delen|osa|díl|rész|часть|ч|kısım|phần|파트|μέρος|الجزء|ج|חלק|भाग',
)
export const DISCS = inBothSpellings('disque|disco|диск|ディスク|płyta|الحلقة')
export const CHAPTERS = inBothSpellings(
  'canto|chant|gesang|песнь|kapitel|chapitre|capítulo|capitolo|hoofdstuk|rozdział|kapitola|bölüm|chương|глава|розділ|κεφάλαιο|الفصل|فصل|פרק|अध्याय|บทที่',
)

/** The place of each word is its value. */
export const NUMBER_WORDS =
  'zero one two three four five six seven eight nine ten eleven twelve thirteen fourteen fifteen sixteen seventeen eighteen nineteen twenty'.split(
    ' ',
  )
const TENS = 'thirty forty fifty sixty seventy eighty ninety'.split(' ')
const ENGLISH = new Map([
  ...NUMBER_WORDS.map((word, at) => [word, at] as const),
  ...TENS.map((word, at) => [word, (at + 3) * 10] as const),
])
const firstWord = [...ENGLISH.keys(), 'hundred'].join('|')
/** Finds numbers in English words. */
export const ENGLISH_NUMBER = `(?:${firstWord})(?:[ -](?:${NUMBER_WORDS.slice(1, 10).join('|')}|hundred))*`

/** "First" in English and other languages, and their "one", and so on. */
const ORDINALS = [
  'first|перв|erst|premier|primer|prim|pierwsz|birinci|forst|elso|الاول|اول|один|eins|un|uno|jeden',
  'втор|zweit|deuxiem|segund|second|drug[ia]|ikinci|andr|masodik|الثاني|دوم|два|zwei|deux|dos|due|dwa',
  'third|трет|dritt|troisiem|tercer|terz|trzec|ucuncu|tredj|harmadik|الثالث|سوم|три|drei|trois|tres|tre|trzy',
  'fourth|четверт|viert|quatriem|cuart|quart|czwart|dorduncu|الرابع|четыре|vier|quatre|cuatro|quattro|cztery',
  'fifth|пят|funft|cinquiem|quint|piat|besinci|الخامس|пять|funf|cinq|cinco|cinque|piec',
  'sixth|шест|sechst|sixiem|sext|sest|szost|altinci|السادس|шесть|sechs|six|seis|sei|szesc',
  'seventh|седьм|siebt|septiem|septim|settim|siodm|yedinci|السابع|семь|sieben|sept|siete|sette|siedem',
  'eighth|восьм|acht|huitiem|octav|ottav|osm|sekizinci|الثامن|восемь|acht|huit|ocho|otto|osiem',
  'ninth|девят|neunt|neuviem|noven|non|dziewiat|dokuzuncu|التاسع|девять|neun|neuf|nueve|nove|dziewiec',
  'tenth|десят|zehnt|dixiem|decim|dziesiat|onuncu|العاشر|десять|zehn|dix|diez|dieci|dziesiec',
  'eleventh|одиннадцат|elft|onziem|одиннадцать|elf|onze',
  'twelfth|двенадцат|zwolft|douziem|двенадцать|zwolf|douze',
  'thirteenth|тринадцат|dreizehnt|treiziem',
  'fourteenth|четырнадцат|vierzehnt|quatorziem',
  'fifteenth|пятнадцат|funfzehnt|quinziem',
  'sixteenth|шестнадцат|sechzehnt|seiziem',
  'seventeenth|семнадцат|siebzehnt',
  'eighteenth|восемнадцат|achtzehnt',
  'nineteenth|девятнадцат|neunzehnt',
  'twentieth|двадцат|zwanzigst|vingtiem',
].map((stems) => new RegExp(`^(?:${stems})(?:ый|ий|ой|ая|ья|ое|ье|ь|e[srn]?|o|a|[yi])?$`))

const ROMAN_NUMERAL = /^(?=.)c{0,3}(?:xc|xl|l?x{0,3})(?:ix|iv|v?i{0,3})$/
/** Returns the value of a Roman numeral in small letters, or 0. */
export function romanValue(word: string): number {
  if (!ROMAN_NUMERAL.test(word)) return 0
  const values = Array.from(word, (letter) => ({ i: 1, v: 5, x: 10, l: 50 })[letter] ?? 100)
  return values.reduce((sum, value, at) => sum + (value < (values[at + 1] ?? 0) ? -value : value), 0)
}

function valueOf(word: string): number | null {
  if (/^\d+$/.test(word)) return Number(word)
  return (
    ENGLISH.get(word) ?? (ORDINALS.findIndex((pattern) => pattern.test(word)) + 1 || romanValue(word) || null)
  )
}

/** Returns the number that is written in digits, words or Roman numerals, such as "третья", "Twenty-One" and "dix-sept". */
export function wordsToNumber(written: string): number | null {
  let total: number | null = null
  for (const word of comparableText(written).split(' ')) {
    if (word === 'hundred') total = (total ?? 1) * 100
    else {
      const value = valueOf(word)
      // "Twenty Three" is a number, "Two Three" isn't
      const fits = total === null || (total > 0 && total % 10 ** String(value).length === 0)
      if (value === null || !fits) return null
      total = (total ?? 0) + value
    }
  }
  return total
}

/** In "Book A", "Book B" and "Book C", the last one isn't the 100th. */
const WORD = String.raw`(?![cl](?!\p{L}))\p{L}+`
/** "الثاني عشر" is 12, not 2. */
const FIRST_WORD = /^\p{L}+(?!\p{L}| عشر| و)/u
/** Returns a function that writes the numbers beside these words in digits: "Part 2" for "Part Two", "Tom 2" for "Tom II". */
export function digitsBeside(words: string): (text: string) => string {
  const numbers = new RegExp(
    String.raw`(?<=(?<!\p{L})(?:${words})[\s._-]{1,3})${WORD}(?:[ -]\p{L}+)?|(?<!\p{L})${WORD}(?=[\s._-]{1,2}(?:${words}) ?(?:$|[^\p{L} ]))`,
    'giu',
  )
  return (text) =>
    text.replace(numbers, (written) =>
      String(
        wordsToNumber(written) ?? written.replace(FIRST_WORD, (word) => String(wordsToNumber(word) ?? word)),
      ),
    )
}
