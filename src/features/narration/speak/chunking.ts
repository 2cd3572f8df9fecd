import { omit } from 'es-toolkit/object'
import {
  cleanParts,
  type NarrationVoicing,
  voiceParagraph,
} from '#app/features/narration/characters/voicing.ts'
import { applyTextCleanup, type NarrationCleanup } from '#app/features/narration/text-cleanup.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import type { NarrationSentence } from '#app/lib/speech/narration-plan.ts'
import { splitSentences, type TextRange } from '#app/lib/speech/sentences.ts'
import type { SpeakTextBlock } from '#app/platform/speech/speak-text.ts'

export type SpeakSentence = NarrationSentence & { locator: Locator }
export type ChunkOptions = { lang?: string; cleanup: NarrationCleanup; voicing?: NarrationVoicing | null }

const MAX_SPOKEN_CHARS = 280
const QUOTE_CONTEXT_CHARS = 32

/**
 * Returns where to cut: after the last clause unless that leaves a short part, else at the last space, else at the end.
 */
function cutOffset(window: string): number {
  const mark = Math.max(...Array.from(';:,–—、，；،؛', (one) => window.lastIndexOf(one)))
  if (mark > window.length / 3) return mark + 1
  const space = window.lastIndexOf(' ')
  return space > 0 ? space : window.length
}

export function splitLongRange(text: string, range: TextRange, max = MAX_SPOKEN_CHARS): TextRange[] {
  const pieces: TextRange[] = []
  for (let { start } = range; start < range.end;) {
    const end = range.end - start > max ? start + cutOffset(text.slice(start, start + max)) : range.end
    const piece = text.slice(start, end)
    if (piece.trim())
      pieces.push({ start: end - piece.trimStart().length, end: start + piece.trimEnd().length })
    start = end
  }
  return pieces
}

function sentenceLocator({ text, locator }: SpeakTextBlock, { start, end }: TextRange): Locator {
  const before = ((locator.text?.before ?? '') + text.slice(0, start)).slice(-QUOTE_CONTEXT_CHARS)
  const after = (text.slice(end) + (locator.text?.after ?? '')).slice(0, QUOTE_CONTEXT_CHARS)
  return {
    href: locator.href,
    type: locator.type,
    ...(locator.title && { title: locator.title }),
    locations: omit(locator.locations ?? {}, ['fragments']),
    text: { ...(before && { before }), highlight: text.slice(start, end), ...(after && { after }) },
  }
}

export function chunkBlocks(
  blocks: readonly SpeakTextBlock[],
  { firstId, lang, cleanup, voicing }: ChunkOptions & { firstId: number },
): { sentences: SpeakSentence[]; nextId: number } {
  const sentences: SpeakSentence[] = []
  for (const block of blocks) {
    const pieces = splitSentences(block.text, lang).flatMap((sentence) =>
      splitLongRange(block.text, sentence).map((range) => ({
        range,
        raw: block.text.slice(range.start, range.end),
        skipped: sentence.end <= (block.startAt ?? 0),
      })),
    )
    // Skipped parts are included, because a quotation can begin in one
    const raws = pieces.map(({ raw }) => raw)
    const voiced = voicing ? voiceParagraph(raws, { ...voicing, href: block.locator.href }) : []
    for (const [index, { range, raw, skipped }] of pieces.entries()) {
      const text = skipped ? '' : applyTextCleanup(raw, cleanup)
      if (!text) continue
      const parts = cleanParts(voiced[index], cleanup)
      const id = `s${firstId + sentences.length}`
      sentences.push({ id, text, locator: sentenceLocator(block, range), ...(parts && { parts }) })
    }
  }
  return { sentences, nextId: firstId + sentences.length }
}
