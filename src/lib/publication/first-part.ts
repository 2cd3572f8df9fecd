import type { ChapterSpan } from './chapter-spans.ts'
import { chapterName } from './chapter-titles.ts'

type Spans = readonly ChapterSpan[]

/*
 * A copy can be only the first part of another one: a sample of the text, or the first of several recordings. Then the book
 * goes on in the other copy after its end, and it stays where it was heard while the other's later chapters are read.
 * Without a sure answer, the two are the same book: who has finished one copy has finished the other.
 */

/** A recording can begin with a preface that its text lacks, and a text can end with notes that nobody reads aloud. */
export const LONGEST_PREFACE = 0.1
const LONGEST_NOTES = 0.25

/**
 * Says whether copy A ends before copy B. `inA` and `inB` are the shares of the two at which both have the same words: only
 * these can tell, and not how many chapters or files there are.
 */
export const endsBefore = (inA: number, inB: number): boolean =>
  inB + LONGEST_PREFACE < inA * (1 - LONGEST_NOTES)

/**
 * Returns where copy A ends in copy B by the names of their chapters, or null if it doesn't end before. Numbers only tell if
 * they mean the same chapters in both, as in a text and its sample.
 */
export function endOfFirstPart(a: Spans, b: Spans, haveSameNumbers: boolean): number | null {
  const nameOf = ({ key, title }: ChapterSpan) => chapterName(title) || (haveSameNumbers && key)
  const names = a.filter(({ content }) => content).map(nameOf)
  const known = new Set(names)
  if (known.size < 3 || known.has(false)) return null
  const chapters = b.filter(({ content }) => content)
  const shared = chapters.filter((chapter) => known.has(nameOf(chapter)))
  const last = shared.at(-1)
  const areSame =
    shared.length === names.length && shared.every((chapter, at) => nameOf(chapter) === names[at])
  const isPart = areSame && endsBefore(1 - 1 / names.length, chapters.indexOf(last!) / chapters.length)
  return isPart ? last!.end : null
}
