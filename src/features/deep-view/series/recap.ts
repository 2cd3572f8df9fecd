import { range } from 'es-toolkit/math'
import type { EntityKind } from '#app/features/deep-view/indexing/entity-names.ts'
import type { SeriesRun, SeriesRunEntry } from '#app/features/history/series-run.ts'
import { withoutFragment } from '#app/lib/publication/hrefs.ts'
import { flattenToc, type Toc } from '#app/lib/publication/toc.ts'
import { splitSentences } from '#app/lib/speech/sentences.ts'
import { groupByNameKey, mostMentioned, totalMentions } from './entities.ts'
import type { ChapterName, IndexedName, ReadyIndex } from './queries.ts'

/*
 * A recap reminds the user of what has happened in a series so far. It consists of chapter titles and indexed names,
 * and needs no language model.
 */

const RECAP_VERSION = 1
export const RECAP_CHAPTER_WINDOW = 3
/**
 * How many of the last chapters are searched for a book's ending, because the very last ones may be an appendix without
 * names.
 */
export const RECAP_ENDING_SEARCH = 8
const RECAP_NAME_LIMIT = 8
/** With less progress than this, the user is at the start of the book if the chapter is unknown. */
const START_PROGRESS = 0.02
const PASSAGE_LENGTH = 280
const TEXT_BEFORE_LENGTH = 180

export type RecapFacts = {
  entryUuid: string
  /** The user's chapter in the reading order, or the last one of a previous book. */
  chapterIndex: number | null
  chapterTitles: readonly (string | null)[]
  chapterNames: readonly ChapterName[]
  lastPassage: string | null
  lastReadAt: number | null
}
export type RecapName = { name: string; count: number; returning: boolean }
export type RecapPayload = {
  v: typeof RECAP_VERSION
  seriesKey: string
  scope: 'chapter' | 'previous-book'
  entryUuid: string
  bookTitle: string
  bookOrder: number
  chapters: { index: number; title: string | null }[]
  people: RecapName[]
  places: RecapName[]
  lastPassage: string | null
  lastReadAt: number | null
  /** How far the user had read when the recap was built. The spoiler limit uses it. */
  voduroBookOrder: number
  voduroChapterIndex: number | null
}
type RecapInputs = {
  seriesKey: string
  run: SeriesRun
  current: RecapFacts | null
  previous: RecapFacts | null
  /** Returns the keys of the names in the books before this one. */
  earlierNameKeys: (bookOrder: number) => ReadonlySet<string>
}

const collapseSpace = (text: string | null | undefined) => (text ?? '').replace(/\s+/g, ' ')

export function passageAtPlace(before: string | undefined, highlight: string | undefined): string | null {
  const whole = collapseSpace(before)
  const tail = whole.slice(-TEXT_BEFORE_LENGTH)
  const lead = tail === whole ? whole : `…${tail.slice(tail.indexOf(' ') + 1)}`
  return (lead + collapseSpace(highlight)).trim() || null
}

/**
 * Returns the sentence at a fraction of a chapter's text, with the text before it. Nothing follows it, which could be a
 * spoiler.
 */
export function passageAtProgression(text: string, progression: number): string | null {
  const at = Math.min(text.length - 1, Math.floor(progression * text.length))
  const paragraphStart = text.lastIndexOf('\n', at - 1) + 1
  const sentence = splitSentences(text.slice(paragraphStart, at + PASSAGE_LENGTH)).find(
    ({ end }) => paragraphStart + end > at,
  )
  if (!sentence) return null
  const [start, end] = [paragraphStart + sentence.start, paragraphStart + sentence.end]
  return passageAtPlace(text.slice(0, start), text.slice(start, end))
}

export function trimPassage(text: string | null): string | null {
  const passage = collapseSpace(text).trim()
  if (passage.length <= PASSAGE_LENGTH) return passage || null
  const head = passage.slice(0, PASSAGE_LENGTH)
  const lastSpace = head.lastIndexOf(' ')
  return `${(lastSpace > PASSAGE_LENGTH / 2 ? head.slice(0, lastSpace) : head).trimEnd()}…`
}

const chapterFile = (href = '') => withoutFragment(href).replace(/^\.?\//, '')

/**
 * Returns the index of a chapter. Copies of a book can store their chapters in different folders, so an equal end of
 * the path is enough.
 */
export function chapterIndexForHref(
  href: string | null | undefined,
  hrefs: readonly string[],
): number | null {
  if (!href) return null
  const wanted = chapterFile(href)
  const files = hrefs.map(chapterFile)
  const index = files.includes(wanted)
    ? files.indexOf(wanted)
    : files.findIndex((file) => file.endsWith(`/${wanted}`) || wanted.endsWith(`/${file}`))
  return index < 0 ? null : index
}

export function chapterTitlesFor(
  readingOrder: readonly { href: string; title?: string }[],
  toc: Toc,
): (string | null)[] {
  const titled = flattenToc(toc).filter(({ link }) => link.title)
  const byFile = Map.groupBy(titled, ({ link }) => chapterFile(link.href))
  return readingOrder.map(
    ({ href, title }) => title || (byFile.get(chapterFile(href))?.[0]?.link.title ?? null),
  )
}

export const nameKeysOf = (names: readonly IndexedName[]): Set<string> =>
  new Set(groupByNameKey(names).keys())

export const entityIndexSignature = (indexes: readonly ReadyIndex[]): string | null =>
  indexes
    .map(({ bookUuid, engineVersion }) => `${bookUuid}@${engineVersion}`)
    .toSorted()
    .join(',') || null

/**
 * Returns a text that changes whenever the recap might. The third field, for the user's chapter, is always a dash,
 * because `lastReadAt` changes with the chapter.
 */
export const recapInputsStamp = (inputs: {
  entryUuid: string
  lastReadAt: number | null
  previousEntryUuid: string | null
  entityIndexes: string | null
}): string =>
  [
    `v${RECAP_VERSION}`,
    inputs.entryUuid,
    '-',
    inputs.lastReadAt,
    inputs.previousEntryUuid,
    inputs.entityIndexes,
  ]
    .map((part) => part ?? '-')
    .join(':')

const isCurrentPayload = (value: unknown): value is RecapPayload =>
  typeof value === 'object' && value !== null && 'v' in value && value.v === RECAP_VERSION

/** Returns null for damaged text and for a recap of another version. */
export function parseRecapPayload(stored: unknown): RecapPayload | null {
  try {
    const value: unknown = typeof stored === 'string' ? JSON.parse(stored) : stored
    return isCurrentPayload(value) ? value : null
  } catch {
    return null
  }
}

const rankNames = (
  names: readonly ChapterName[],
  kind: EntityKind,
  earlierKeys: ReadonlySet<string>,
): RecapName[] =>
  [...groupByNameKey(names)]
    .filter(([, rows]) => rows[0]?.kind === kind)
    .map(([key, rows]) => ({
      name: mostMentioned(rows, ({ canonical }) => canonical),
      count: totalMentions(rows),
      returning: earlierKeys.has(key),
    }))
    .toSorted((a, b) => b.count - a.count || a.name.localeCompare(b.name))
    .slice(0, RECAP_NAME_LIMIT)

const lastChapterWithNames = ({ chapterNames }: RecapFacts): number | null =>
  chapterNames.length ? Math.max(...chapterNames.map(({ chapterIndex }) => chapterIndex)) : null

/**
 * Skips unfinished books, such as a novella between two volumes: their endings would be spoilers. Who has finished none may
 * have read them elsewhere.
 */
export const entryBefore = ({ entries }: SeriesRun, { order }: SeriesRunEntry): SeriesRunEntry | null => {
  const earlier = entries.filter((entry) => entry.order < order)
  return earlier.findLast(({ state }) => state === 'finished') ?? earlier.at(-1) ?? null
}

/** The book that a recap describes, and the last chapter that it includes. */
type Subject = { scope: RecapPayload['scope']; entry: SeriesRunEntry; facts: RecapFacts; end: number }

function recentChapters(entry: SeriesRunEntry, facts: RecapFacts | null): Subject | null {
  if (!facts || entry.state === 'unread') return null
  const end = facts.chapterIndex === null ? (lastChapterWithNames(facts) ?? 0) : facts.chapterIndex - 1
  return { scope: 'chapter', entry, facts, end }
}

function bookEnding(entry: SeriesRunEntry | null, facts: RecapFacts | null): Subject | null {
  if (!entry || facts?.entryUuid !== entry.uuid) return null
  const lastChapter = facts.chapterTitles.length ? facts.chapterTitles.length - 1 : (facts.chapterIndex ?? 0)
  return { scope: 'previous-book', entry, facts, end: lastChapterWithNames(facts) ?? lastChapter }
}

/**
 * Builds the recap from the latest chapters or, at the start of a book, from the ending of the previous one. Returns
 * null when there is nothing to tell.
 */
export function buildRecap({
  seriesKey,
  run,
  current,
  previous,
  earlierNameKeys,
}: RecapInputs): RecapPayload | null {
  const { leftOff } = run
  if (!leftOff) return null
  const currentFacts = current?.entryUuid === leftOff.uuid ? current : null
  const chapterIndex = currentFacts?.chapterIndex ?? null
  const atStart = chapterIndex === null ? leftOff.progress < START_PROGRESS : chapterIndex <= 0
  const subject = atStart
    ? bookEnding(entryBefore(run, leftOff), previous)
    : recentChapters(leftOff, currentFacts)
  if (!subject) return null

  const { scope, entry, facts, end } = subject
  const indexes = range(Math.max(0, end + 1 - RECAP_CHAPTER_WINDOW), end + 1)
  const chapters = indexes.map((index) => ({ index, title: facts.chapterTitles[index] ?? null }))
  const names = facts.chapterNames.filter((name) => indexes.includes(name.chapterIndex))
  const earlierKeys = earlierNameKeys(entry.order)
  const people = rankNames(names, 'person', earlierKeys)
  const places = rankNames(names, 'place', earlierKeys)
  const lastPassage = scope === 'chapter' ? trimPassage(facts.lastPassage) : null
  if (!chapters.some(({ title }) => title) && !people.length && !places.length && !lastPassage) return null
  return {
    v: RECAP_VERSION,
    seriesKey,
    scope,
    entryUuid: entry.uuid,
    bookTitle: entry.title,
    bookOrder: entry.order,
    chapters,
    people,
    places,
    lastPassage,
    lastReadAt: facts.lastReadAt,
    voduroBookOrder: leftOff.order,
    voduroChapterIndex: atStart ? 0 : chapterIndex,
  }
}
