import { TimeoutError } from 'es-toolkit/error'
import { delay, withTimeout } from 'es-toolkit/promise'
import { logger } from '#app/core/logging/logger.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import { type EntityTag, NlpEntities } from '#app/platform/entity-tagger.ts'
import { EntityAggregator, type IndexedEntity } from './entity-names.ts'

/** How much text is stored on either side of a mention. */
export const DEEP_VIEW_CONTEXT_CHARS = 80
const CHAPTER_TIMEOUT_MS = 30_000
const TAGGER_MAX_CHARS = 60_000

export class DeepViewCancelledError extends Error {
  override name = 'DeepViewCancelledError'
  override message = 'Indexing was stopped'
}

export type IndexingControls = {
  shouldCancel: () => boolean
  onProgress: (done: number, total: number) => void | Promise<void>
  onChapterSkipped?: () => void
}
/** Reads a chapter, or a part of a transcript. */
type SectionReader = () => Promise<{ text: string; locate: (tag: EntityTag) => Locator }>

export const contextAround = (text: string, { start, end }: EntityTag): Locator['text'] => ({
  before: text.slice(Math.max(0, start - DEEP_VIEW_CONTEXT_CHARS), start),
  highlight: text.slice(start, end),
  after: text.slice(end, end + DEEP_VIEW_CONTEXT_CHARS),
})

/** Tags a text of any length, in chunks that keep paragraphs whole where they can. */
export async function tagChapter(text: string): Promise<EntityTag[]> {
  const tags: EntityTag[] = []
  for (let start = 0; start < text.length;) {
    const limit = Math.min(start + TAGGER_MAX_CHARS, text.length)
    const lineEnd = limit < text.length ? text.lastIndexOf('\n', limit) : -1
    const end = lineEnd > start ? lineEnd : limit
    for (const tag of await NlpEntities.tagEntities(text.slice(start, end)))
      tags.push({ ...tag, start: tag.start + start, end: tag.end + start })
    start = end
  }
  return tags
}

/** Finds the names in all sections, one after another. A section that can't be read or tagged in time is skipped. */
export async function indexSections(
  sectionName: string,
  sections: readonly SectionReader[],
  { shouldCancel, onProgress, onChapterSkipped }: IndexingControls,
): Promise<IndexedEntity[]> {
  const aggregator = new EntityAggregator()
  for (const [index, read] of sections.entries()) {
    if (shouldCancel()) throw new DeepViewCancelledError()
    try {
      const { text, locate } = await withTimeout(read, CHAPTER_TIMEOUT_MS)
      const tags = await withTimeout(() => tagChapter(text), CHAPTER_TIMEOUT_MS)
      for (const tag of tags) aggregator.add(tag, index, locate(tag))
    } catch (error) {
      if (error instanceof TimeoutError)
        logger.warn(`[DeepView] skipped ${sectionName} ${index + 1} of ${sections.length}: timed out`)
      onChapterSkipped?.()
    }
    await onProgress(index + 1, sections.length)
    await delay(0)
  }
  return aggregator.finish()
}
