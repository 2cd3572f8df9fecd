import { sortBy } from 'es-toolkit/array'
import { chapterKey, inEnglish } from '#app/lib/publication/chapter-titles.ts'
import { comparableText } from '#app/lib/text/comparable-text.ts'
import { DISCS } from '#app/lib/text/title-numbers.ts'
import { withoutExtension } from './file-kinds.ts'
import { inOrderOfNames, PART, withDigits } from './track-names.ts'

type Track = { name: string; tags: { disc: number | null; track: number | null } }

/** What is around the story, in the order in which it is read. */
const BEFORE = /^(?:(opening credits)|(dedication|epigraph)|(foreword|preface|intro)|(prologue))/
const AFTER =
  /^(?:(epilogue)|(afterword|authors note|acknowledg)|(about the author)|(?:end |closing )?(credits)|(outro))/
const indexIn = (pattern: RegExp, words: string) => pattern.exec(words)?.slice(1).findIndex(Boolean) ?? -1
const firstPart = new RegExp(String.raw`^.*?(?<!\p{L})(?:${PART})[\s._-]+`, 'iu')

/** Returns a negative number for what is read before the story, such as "Prologue", and a positive one for what follows. */
function placeAroundStory({ name }: Track): number {
  const words = comparableText(inEnglish(withoutExtension(name)))
  const before = indexIn(BEFORE, words)
  return before < 0 ? indexIn(AFTER, words) + 1 : before - 10
}
/** Returns the number of "Part Two" or "Chapter IV". Other names come after the numbered ones. */
const chapterOf = ({ name }: Track) =>
  Number(
    /^#(\d+)$/.exec(chapterKey(withoutExtension(name).replace(firstPart, 'chapter ')) ?? '')?.[1] ?? Infinity,
  )

const discAtEnd = new RegExp(String.raw`^(.*)(?<!\p{L})(?:cd|dis[ck]|${DISCS})[\s._-]{0,3}(\d+)[)\]]?$`, 'iu')
/** Returns the numbers in a name, that of the disc first. It, or "Fahrenheit 451", is the same in several names. */
const numbersIn = ({ name }: Track) =>
  withoutExtension(withDigits(name)).replace(discAtEnd, '$2 $1').match(/\d+/g)?.join(' ') ?? ''
const areDistinct = (numbers: readonly unknown[]) =>
  numbers.every(Boolean) && new Set(numbers).size === numbers.length

/**
 * Sorts the tracks of an audiobook: by the numbers in their names, or else in their tags. Without either, "Prologue" and
 * "Part Two" are sorted by their meaning, and other names by the alphabet.
 */
export function inListeningOrder<T extends Track>(tracks: readonly T[]): T[] {
  const numbers = tracks.map(numbersIn)
  const numberInTags = ({ tags: { disc, track } }: T) => track && (disc ?? 1) * 10_000 + track
  if (areDistinct(numbers)) return sortBy(inOrderOfNames(tracks, numbersIn), [placeAroundStory])
  if (areDistinct(tracks.map(numberInTags))) return sortBy(tracks, [numberInTags])
  const named = inOrderOfNames(tracks, ({ name }) => name)
  return numbers.every(Boolean) ? named : sortBy(named, [placeAroundStory, chapterOf])
}
