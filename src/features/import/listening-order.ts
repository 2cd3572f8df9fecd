import { sortBy } from 'es-toolkit/array'
import { inEnglish } from '#app/lib/publication/chapter-titles.ts'
import { comparableText } from '#app/lib/text/comparable-text.ts'
import { DISCS } from '#app/lib/text/title-numbers.ts'
import { withoutExtension } from './file-kinds.ts'
import { inOrderOfNames, withDigits } from './track-names.ts'

type Track = { name: string; tags: { disc: number | null; track: number | null } }

/** What is around the story, in the order in which it is read. */
const BEFORE = /^(?:(opening credits)|(dedication|epigraph)|(foreword|preface|intro)|(prologue))/
const AFTER =
  /^(?:(epilogue)|(afterword|authors note|acknowledg)|(about the author)|(?:end |closing )?(credits)|(outro))/
const indexIn = (pattern: RegExp, words: string) => pattern.exec(words)?.slice(1).findIndex(Boolean) ?? -1

/** Returns a negative number for what is read before the story, such as "Prologue", and a positive one for what follows. */
function placeAroundStory({ name }: Track): number {
  const words = comparableText(inEnglish(withoutExtension(name)))
  const before = indexIn(BEFORE, words)
  return before < 0 ? indexIn(AFTER, words) + 1 : before - 10
}

const discAtEnd = new RegExp(String.raw`^(.*)(?<!\p{L})(?:cd|dis[ck]|${DISCS})[\s._-]{0,3}(\d+)[)\]]?$`, 'iu')
/** Returns the numbers in a name, that of the disc first. It, or "Fahrenheit 451", is the same in several names. */
const numbersIn = ({ name }: Track) =>
  withoutExtension(withDigits(name)).replace(discAtEnd, '$2 $1').match(/\d+/g)?.join(' ') ?? ''
const areDistinct = (numbers: readonly unknown[]) =>
  numbers.every(Boolean) && new Set(numbers).size === numbers.length

/**
 * Sorts the tracks of an audiobook: by the numbers in their names, or else in their tags. A prologue, and what else is
 * around the story, needs none. Names without a number come last, by the alphabet.
 */
export function inListeningOrder<T extends Track>(tracks: readonly T[]): T[] {
  const numberInTags = ({ tags: { disc, track } }: T) => track && (disc ?? 1) * 10_000 + track
  const story = tracks.filter((track) => !placeAroundStory(track))
  if (!areDistinct(story.map(numbersIn)) && areDistinct(tracks.map(numberInTags)))
    return sortBy(tracks, [numberInTags])
  const named = inOrderOfNames(tracks, ({ name }) => name)
  return sortBy(inOrderOfNames(named, numbersIn), [placeAroundStory, (track) => !numbersIn(track)])
}
