import { minBy } from 'es-toolkit/array'
import { sum, sumBy } from 'es-toolkit/math'
import type { Locator } from '#app/lib/publication/locator.ts'
import { isUnloadedChapter, withoutPageLink } from '#app/lib/publication/unloaded-chapter.ts'
import { chapterParagraphTexts } from '#app/lib/speech/segment-chapter.ts'
import { collapseSpaces } from '#app/lib/speech/sentences.ts'
import { chapterOf } from '#app/platform/reader/locating.ts'
import { publications } from '#app/platform/storage/publications.ts'

/** A paragraph or the like. `startAt` is the offset at which reading begins. */
export type SpeakTextBlock = { text: string; locator: Locator; startAt?: number }

const SAMPLE_BLOCKS = 8

const squeeze = (text = '') => text.replace(/\s+/g, '')

/**
 * The offset in the text that a locator names: by its quoted words, else by the words before them, else by its
 * fraction.
 */
export function findStartOffset(text: string, { locations, text: quote }: Locator): number {
  const about = Math.floor((locations?.progression ?? 0) * text.length)
  const words = collapseSpaces(quote?.highlight ?? '')
  const found: number[] = []
  // The quotation may contain note marks and readings, which aren't in the spoken text: then its first words are enough
  for (let length = words ? 60 : 0; !found.length && length > 2; length = Math.floor(length / 2)) {
    const start = words.slice(0, length)
    for (let at = text.indexOf(start); at >= 0; at = text.indexOf(start, at + 1)) found.push(at)
  }
  const before = squeeze(quote?.before).slice(-16)
  const inContext = found.filter((at) => squeeze(text.slice(Math.max(0, at - 48), at)).endsWith(before))
  return minBy(inContext.length ? inContext : found, (at) => Math.abs(at - about)) ?? about
}

/** Reads the text of an open book from a place to its end. */
export async function openBookText(bookUuid: string, from: Locator) {
  const publication = await publications.describePublication(bookUuid)
  let { manifest, positions } = publication
  const first = chapterOf(publication, from) ?? 0
  const opening = manifest.readingOrder[first]!

  /** Returns null for a chapter that isn't loaded. */
  async function blocksOf(chapter: number): Promise<SpeakTextBlock[] | null> {
    const { href, type, title } = manifest.readingOrder[chapter]!
    const markup = /html/.test(type) ? await publications.getResource(bookUuid, { href }) : ''
    if (isUnloadedChapter(markup)) return null
    const texts = chapterParagraphTexts(withoutPageLink(markup))
    const length = sumBy(texts, (text) => text.length + 1)
    const start = href === opening.href ? findStartOffset(texts.join(' '), from) : 0
    const pagesBefore = sum(positions.slice(0, chapter))
    let end = 0
    return texts.flatMap((text, index) => {
      const offset = end
      end += text.length + 1
      if (end <= start) return []
      const progression = offset / length
      const page = pagesBefore + progression * (positions[chapter] ?? 1)
      const locator = {
        href,
        type,
        title,
        locations: {
          progression,
          totalProgression: page / (sum(positions) || 1),
          position: Math.floor(page) + 1,
        },
        text: {
          before: index ? `${texts[index - 1]!.slice(-40)} ` : '',
          after: ` ${texts[index + 1]?.slice(0, 40) ?? ''}`,
        },
      }
      return { text, locator, ...(start > offset && { startAt: start - offset }) }
    })
  }

  // Chapters to which only links lead, such as notes, are skipped
  const chaptersAfter = (last: number) =>
    manifest.readingOrder.flatMap(({ properties }, index) =>
      index > last && properties?.linear !== false ? index : [],
    )
  const chapters = [first, ...chaptersAfter(first)]
  /** A serial can have got chapters since it was opened. */
  async function addNewChapters(): Promise<void> {
    const last = manifest.readingOrder.at(-1)!
    const now = await publications.describePublication(bookUuid).catch(() => null)
    if (!now) return
    ;({ manifest, positions } = now)
    const known = manifest.readingOrder.findLastIndex(({ href }) => href === last.href)
    if (known >= 0) chapters.push(...chaptersAfter(known))
  }
  /** One chapter that can't be read is passed over. Rejects when that's because the files of the book are gone. */
  const requireFiles = () =>
    publications.getResource(bookUuid, opening).catch((cause: unknown) => {
      throw new Error('The book’s text could not be read. Close the book and open it again.', { cause })
    })
  let held: SpeakTextBlock[] = []
  /** Reads chapters until there is text. Returns false if the next one isn't loaded yet. */
  async function readOn(): Promise<boolean> {
    while (!held.length && chapters.length) {
      const found = await blocksOf(chapters[0]!).catch(() => requireFiles().then(() => []))
      if (!found) return false
      chapters.shift()
      held = found
    }
    return true
  }
  return {
    language: manifest.metadata.language,
    /** Returns the beginning of the text, by which its letters are recognised. */
    async sample() {
      await readOn()
      return held
        .slice(0, SAMPLE_BLOCKS)
        .map(({ text }) => text)
        .join(' ')
    },
    /** `isUnloaded`: the next chapter isn't loaded yet. The next call looks again. */
    async nextBlocks(count: number) {
      if (!(await readOn())) return { blocks: [], done: false, isUnloaded: true }
      const blocks = held.splice(0, count)
      if (!held.length && !chapters.length) await addNewChapters()
      return { blocks, done: !held.length && !chapters.length }
    },
  }
}
