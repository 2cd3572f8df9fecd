import { omit } from 'es-toolkit/object'
import { type ChapterText, readChapter } from '#app/lib/publication/chapter-text.ts'
import { withoutFragment } from '#app/lib/publication/hrefs.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import { placesIn } from '#app/lib/publication/places.ts'
import { findWords, lettersOf, toPlainText } from '#app/lib/publication/text-writer.ts'
import { isUnloadedChapter } from '#app/lib/publication/unloaded-chapter.ts'
import { folderUri } from '../folders.ts'
import { flatEntries, readContents } from './contents.ts'
import { type BookFiles, filesIn } from './files.ts'
import type { Chapter, ContentsEntry, Manifest, OpenPublication } from './manifest.ts'
import { readPackage } from './package-document.ts'
import { matches, type Searchable, searchable } from './search.ts'

/** The search stops after this many hits. */
const MAX_HITS = 2000
/** Longer than what a search result shows before a hit, so that it can begin with a whole word. */
const contextLength = 100
const NO_TEXT: ChapterText = { text: '', textWithoutReadings: '', spokenText: '', places: new Map() }

/** Returns the error for a book that can't be opened. Downloads recognise its text, and don't try again. */
const refusal = (kind: 'openFailed' | 'publicationIsNotValid', cause: unknown) =>
  new Error(`book_error_${kind}: ${(cause as Error).message}`, { cause })

function filesOf(folder: string): BookFiles {
  try {
    return filesIn(folder)
  } catch (error) {
    throw refusal('openFailed', error)
  }
}
function describe(files: BookFiles) {
  try {
    const { manifest, href, ...found } = readPackage(files)
    const contents = readContents(files, found)
    return {
      manifest: {
        ...manifest,
        ...contents,
        readingOrder: withTitles(manifest.readingOrder, contents.toc),
      } satisfies Manifest,
      packageHref: href,
      unlisted: found.unlisted,
      replaced: found.replaced,
    }
  } catch (error) {
    throw refusal('publicationIsNotValid', error)
  }
}

/** Adds the title to each chapter. The heading may be in an earlier file. */
function withTitles(readingOrder: Chapter[], toc: ContentsEntry[]): Chapter[] {
  const titled = flatEntries(toc).filter(({ title }) => title)
  const headings = Map.groupBy(titled, ({ href }) => withoutFragment(href))
  let last: string | undefined
  return readingOrder.map((chapter) => {
    const own = headings.get(chapter.href)
    const title = own?.[0]?.title ?? last
    last = own?.at(-1)?.title ?? last
    return title ? { ...chapter, title } : chapter
  })
}

/** Joins what was found in several variants of a text. */
function inTextOrder(found: Iterable<readonly [start: number, end: number, ...unknown[]]>[]) {
  const ends = new Map<number, number>()
  for (const matched of found) for (const [start, end] of matched) if (!ends.has(start)) ends.set(start, end)
  return found.length > 1 ? [...ends].toSorted(([a], [b]) => a - b) : [...ends]
}

export type Publication = ReturnType<typeof readPublication>

/** Opens a book. Its chapters are read only when something needs their text. */
export function readPublication(folder: string, files = filesOf(folder)) {
  const { manifest, packageHref, replaced, unlisted } = describe(files)
  const { readingOrder } = manifest
  const places = placesIn(manifest, files.packedSize)

  const texts = new Map<string, ChapterText>()
  function textOf(chapter: number): ChapterText {
    const { href, protected: isProtected } = readingOrder[chapter]!
    let text = texts.get(href)
    if (!text) {
      try {
        const markup = isProtected ? '' : files.text(href)
        // Its text can come while the book is open
        if (isUnloadedChapter(markup)) return NO_TEXT
        text = readChapter(markup)
      } catch {
        // Missing or unreadable: the rest of the book still works
        text = NO_TEXT
      }
      texts.set(href, text)
    }
    return text
  }
  /** For a chapter whose file has changed while the book is open. */
  function forgetText({ href }: { href: string }): void {
    texts.delete(href)
    searchables.delete(href)
  }
  /** The chapter's text, and if it has parts that divide sentences, also without them. */
  function variantsOf(chapter: number): string[] {
    const { text, textWithoutReadings, spokenText } = textOf(chapter)
    return [...new Set([text, textWithoutReadings, spokenText])]
  }
  const searchables = new Map<string, Searchable[]>()
  function searchChapter(chapter: number, sought: string): [start: number, end: number][] {
    const { href } = readingOrder[chapter]!
    const variants = searchables.get(href) ?? variantsOf(chapter).map(searchable)
    if (texts.has(href)) searchables.set(href, variants)
    return inTextOrder(variants.map((letters) => matches(letters, sought)))
  }
  const atOffset = (chapter: number, offset: number, fragment?: string, text?: Locator['text']) =>
    places.at(chapter, offset / (textOf(chapter).text.length || 1), fragment, text)

  function quoted(chapter: number, start: number, end: number): Locator {
    const { text, textWithoutReadings } = textOf(chapter)
    const line = (from: number, to: number, whole = textWithoutReadings) =>
      toPlainText(whole.slice(from, to)).replace(/\s+/g, ' ').toWellFormed()
    return atOffset(chapter, start, undefined, {
      before: line(Math.max(0, start - contextLength), start),
      // A pronunciation can be searched for as well
      highlight: line(start, end) || line(start, end, text),
      after: line(end, end + contextLength),
    })
  }

  /** Finds a chapter, even by links of other systems, which may still be encoded or relative to another folder. */
  function chapterOf(href: string, position?: number): number | undefined {
    const { href: file } = files.resolve('', href) ?? { href }
    const exact = places.chapterAt(replaced.get(file) ?? file, position)
    if (exact !== undefined || !file) return exact
    const alike = readingOrder.filter((one) => one.href.endsWith('/' + file) || file.endsWith('/' + one.href))
    return alike.length === 1 ? places.chapterAt(alike[0]!.href, position) : undefined
  }

  return {
    files,
    manifest,
    textOf,
    forgetText,
    searchChapter,
    atOffset,
    chapterOf,
    places,

    describe: (): OpenPublication => ({
      manifest,
      folder: folderUri(folder),
      packageHref,
      files: omit(Object.fromEntries(files.sizes), unlisted),
      positions: places.counts,
    }),

    resource({ href }: { href: string }): string {
      const chapter = chapterOf(href)
      return files.text(
        chapter === undefined ? (files.resolve('', href)?.href ?? href) : readingOrder[chapter]!.href,
      )
    },
    locate: ({ href }: { href: string }): Locator | null => {
      const chapter = chapterOf(href)
      if (chapter === undefined) return null
      const fragment = files.resolve('', href)?.fragment
      const offset = fragment ? textOf(chapter).places.get(fragment) : undefined
      return atOffset(chapter, offset ?? 0, offset === undefined ? undefined : fragment)
    },
    /** Returns every place in a chapter with exactly these words, whatever the spaces between them. */
    quotations({ href }: { href: string }, words: string): Locator[] {
      const chapter = chapterOf(href)
      if (chapter === undefined) return []
      const found = variantsOf(chapter).map((text) => findWords(lettersOf(text), words))
      return inTextOrder(found).map(([start, end]) => quoted(chapter, start, end))
    },
    search(query: string): Locator[] {
      const sought = searchable(query.trim()).letters
      const hits: Locator[] = []
      const searched = new Set<string>()
      for (const [chapter, { href }] of readingOrder.entries()) {
        if (searched.has(href)) continue
        searched.add(href)
        for (const [start, end] of searchChapter(chapter, sought)) {
          hits.push(quoted(chapter, start, end))
          if (hits.length === MAX_HITS) return hits
        }
      }
      return hits
    },
  }
}
