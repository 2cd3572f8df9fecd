import { trimEnd } from 'es-toolkit/string'
import { chapterKey, inEnglish, isFrontOrBackMatter } from '#app/lib/publication/chapter-titles.ts'
import { comparableText, plainDigit, withHanNumbers } from '#app/lib/text/comparable-text.ts'
import { BOOKS, CHAPTERS, DISCS, digitsBeside, PARTS, VOLUMES } from '#app/lib/text/title-numbers.ts'
import { compareNames, withoutExtension } from './file-kinds.ts'

/* What the names of audio files, folders and albums say about the book to which they belong. */

const PART = `cd|dis[ck]|part|tape|side|chapter|${DISCS}|${PARTS}|${CHAPTERS}`
export const VOLUME = `book|vol|volume|${VOLUMES}|${BOOKS}`

const AROUND_STORY =
  'intro|introduction|outro|prologue|epilogue|foreword|preface|afterword|interlude|prolog|epilog|пролог|эпилог'

const partInDigits = digitsBeside(PART)
/** "1 of 3", or "1/3" in brackets, but not "Book 1 of 3". */
const ONE_OF_SEVERAL = String.raw`(?<=[\s(/[_-])(?<!(?:${VOLUME})[\s._-]{1,3})\d{1,2} ?(?:(?:of|von|sur|из) ?|/(?=\d+[)\]]))\d{1,2}`
const partAtEnd = new RegExp(
  String.raw`(?:(?:(?<!\p{L})(?:${PART})[\s._-]{0,3}\d{1,2}(?: of \d+)?|(?<!\d)\d{1,2}[\s._-]{1,3}(?:${PART}))[)\]]?(?:\s*[-–:]\s[^/]+)?|(?<=/)(?:\d{1,2}|${AROUND_STORY})|${ONE_OF_SEVERAL}[)\]]?)$`,
  'iu',
)
/** Returns "Long Tale" for "Long Tale/CD 1", "Long Tale (Disc 1 of 3)", and "Long Tale, Part Two - Dusk". */
export function withoutPart(name: string): string {
  // A Mac takes letters apart
  const inDigits = partInDigits(name.normalize())
  const part = partAtEnd.exec(inDigits)
  return part ? trimEnd(inDigits.slice(0, part.index), Array.from(' .,:_([/-')) : name
}

const numbersInDigits = digitsBeside(`${PART}|${VOLUME}`)
/** Writes numbers in digits, also those of "Part Two", "Часть вторая", "第二章" and "中" (of 上, 中, 下). */
export const withDigits = (name: string): string =>
  numbersInDigits(withHanNumbers(name).replace(/(?!\d)\p{Nd}/gu, plainDigit)).replace(
    /(?<!\p{L})[上中下](?=[巻卷冊册]?(?!\p{L}))/gu,
    (volume) => String('上中下'.indexOf(volume) + 1),
  )
/** Sorts "Part Two" before "Part Three". */
export const inOrderOfNames = <T>(all: readonly T[], nameOf: (one: T) => string): T[] =>
  all
    .map((one) => ({ one, name: withDigits(nameOf(one)) }))
    .toSorted((a, b) => compareNames(a.name, b.name))
    .map(({ one }) => one)

/** Finds "Book 2" and "2. Book", but not "451 Book 2" or "2 Book of Hours". */
const NUMBERED_VOLUME = String.raw`(?:(?:${VOLUME})[\s._-]{0,3}\d+|\d+\.? (?:${VOLUME})(?= ?(?:$|[^\p{L}\d ])))`
/** Finds "Long Tale, Book 2": parts of a book aren't called so. */
const upToVolume = new RegExp(String.raw`^.*?(?<!\p{L})${NUMBERED_VOLUME}|^.*\d ?[巻卷冊册部권]`, 'iu')
export const namesVolume = (name: string): boolean => upToVolume.test(withDigits(name))
const onlyVolume = new RegExp(
  String.raw`^(?:${NUMBERED_VOLUME}|[第제]? ?\d+ ?[巻卷冊册部권부]|[上中下])$`,
  'iu',
)
/** The folder "Book 2" in "Long Tale" is called "Long Tale, Book 2", as are the tracks "Book 2 - 01" and "Book 2 - 02". */
export function titleAt(path: string): string {
  const [own = '', above] = path.split('/').toReversed()
  return above && (onlyVolume.test(own) || onlyVolume.test(withDigits(own))) ? `${above}, ${own}` : own
}

/** Words that say nothing about the book to which a track belongs. */
const NO_TITLE = new RegExp(
  String.raw`(?<!\p{L})(?:${PART}|the$|track|titel|spur|трек|дорожка|piste|pista|トラック|音轨|트랙|audio|audiobook|full|unabridged|of|opening|closing|end|credits|${AROUND_STORY})(?!\p{L})`,
  'giu',
)
const SHORT_NUMBER = /(?<!\d)\d{1,3}(?!\d)/
const titleIn = (name: string) =>
  comparableText(comparableText(name).replace(NO_TITLE, ' ').replace(new RegExp(SHORT_NUMBER, 'g'), ' '))

/** Chapters are shorter than this. */
export const WHOLE_BOOK_SECONDS = 2.5 * 3600
/**
 * Returns what the name of a track says about its book: the same for "Long Tale 1" and "Long Tale 2". It is empty for
 * tracks that are only numbered, for numbered chapters, such as "01 - The Storm", and for a prologue.
 */
export function bookInName(
  fileName: string,
  { seconds, hasChapters }: { seconds: number; hasChapters: boolean },
): string {
  const name = withDigits(withoutExtension(fileName))
  const volume = upToVolume.exec(name)
  if (volume) return comparableText(volume[0])
  const whole = withoutPart(name)
  if (hasChapters && whole === name) return comparableText(name)
  if (seconds > WHOLE_BOOK_SECONDS) return titleIn(whole)
  if (/^#\d{1,3}$/.test(chapterKey(whole) ?? '') || isFrontOrBackMatter(whole)) return ''
  return titleIn(inEnglish(whole.split(SHORT_NUMBER, 1)[0]!))
}

const numberedTitle = new RegExp(String.raw`^(.*\d) (?:ch|chapter|${CHAPTERS}) ?(\d+)`, 'u')
/** Finds "HP1" and "01" in "HP1 - Ch01". */
export function numberedTitleIn(fileName: string): { title: string; chapter: string } | null {
  const [, before = '', chapter = ''] = numberedTitle.exec(comparableText(withoutExtension(fileName))) ?? []
  const title = withoutPart(before)
  return titleIn(title) ? { title, chapter } : null
}

/**
 * Returns the common beginning of names without the track's number, such as "Long Tale" for "Long Tale 01.mp3" and
 * "Catch-22" for "Catch-22 - 01.mp3". It is empty when it says nothing about the book, such as "Chapter".
 */
export function commonName(names: readonly string[]): string {
  const [first = '', ...others] = names.map(withoutExtension)
  let length = 0
  while (length < first.length && others.every((other) => other[length] === first[length])) length++
  // "C" says nothing about "Chapter 1" and "Credits"
  const endsInWord = [first, ...others].some((name) => /^[\p{Lu}\p{Ll}]/u.test(name.slice(length)))
  const common = first.slice(0, length).replace(endsInWord ? /[\p{Lu}\p{Ll}]+$/u : '', '')
  const title = / - (?:ch(?:apter)?)?[\s.]*\d*$/i.test(common)
    ? common.slice(0, common.lastIndexOf(' - '))
    : common
        .replace(/(?:[\s\d._()[\]#-]+|(?<!\S)第)+$/, '')
        .replace(new RegExp(String.raw`[\s.,:_([-]+(?:${PART}|ch)$`, 'iu'), '')
  return titleIn(title) && title
}
