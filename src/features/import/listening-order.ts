import { sortBy } from 'es-toolkit/array'
import { chapterKey, inEnglish } from '#app/lib/publication/chapter-titles.ts'
import { comparableText } from '#app/lib/text/comparable-text.ts'
import { DISCS, PARTS } from '#app/lib/text/title-numbers.ts'
import { withoutExtension } from './file-kinds.ts'
import { inOrderOfNames, VOLUME, withDigits } from './track-names.ts'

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

/** Finds the last disc in "Track 1 (CD 2)", and before it the part or volume to which it belongs, as in "Part 1 - CD 2". */
const discAtEnd = new RegExp(
  String.raw`^(.*(?<!\p{L})(?:part|${PARTS}|${VOLUME})[\s._-]{0,3}\d+)?(.*)(?<!\p{L})(?:cd|dis[ck]|${DISCS})[\s._-]{0,3}(\d+)[)\]]?$`,
  'iu',
)
/** Returns the numbers in a name, that of the disc before the track's. "Fahrenheit 451" is the same in several names. */
const numbersIn = ({ name }: Track) =>
  withoutExtension(withDigits(name)).replace(discAtEnd, '$1 $3 $2').match(/\d+/g)?.join(' ') ?? ''
/** Returns the number of a track that is called "Two", "IV" or "Two - The Storm". */
const numberInWords = ({ name }: Track) =>
  /^#(\d+)$/.exec(chapterKey(withoutExtension(name)) ?? '')?.[1] ?? ''
const areDistinct = (numbers: readonly unknown[]) =>
  numbers.every(Boolean) && new Set(numbers).size === numbers.length

/**
 * Sorts the tracks of an audiobook: by the numbers in their names, or else in their tags. A prologue, and what else is
 * around the story, needs none. Names without a number come last, by the alphabet.
 */
export function inListeningOrder<T extends Track>(tracks: readonly T[]): T[] {
  const numberInTags = ({ tags: { disc, track } }: T) => track && (disc ?? 1) * 10_000 + track
  const others = tracks.filter((track) => !placeAroundStory(track))
  // All tracks of "Introducing Holmes" begin like an introduction
  const story = others.length ? others : tracks
  const found = [numbersIn, numberInWords].find((read) => areDistinct(story.map(read)))
  if (!found && areDistinct(tracks.map(numberInTags))) return sortBy(tracks, [numberInTags])
  const numberIn = found ?? numbersIn
  const named = inOrderOfNames(tracks, ({ name }) => name)
  // In "Exodus 01" and "Genesis 01", the numbers begin again with each section
  const areCounted = areDistinct(story.map(numberIn).filter(Boolean))
  const ordered = areCounted ? inOrderOfNames(named, numberIn) : named
  return sortBy(ordered, [placeAroundStory, (track) => !numberIn(track)])
}
