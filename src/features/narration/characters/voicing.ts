import { applyTextCleanup, type NarrationCleanup } from '#app/features/narration/text-cleanup.ts'
import type { VoicedPart } from '#app/lib/speech/narration-plan.ts'
import { hasLetterOrNumber } from '#app/lib/speech/sentences.ts'
import type { SpeakerLookup } from './analysis.ts'
import { findQuotations, isSpeech, quotationKey } from './quotations.ts'
import type { CharacterVoiceRoles } from './roles.ts'

export type NarrationVoicing = { roles: CharacterVoiceRoles; speakers?: SpeakerLookup }
export type VoicingContext = NarrationVoicing & { href?: string }
type Sentence = { text: string; block?: number }

const ifVoiced = (parts: VoicedPart[]) => (parts.some(({ voiceId }) => voiceId) ? parts : null)

/** Returns null when the narrator reads it. */
function quotationVoice(quotation: string, { roles, speakers, href = '' }: VoicingContext): string | null {
  if (!isSpeech(quotation)) return null
  const hint = speakers?.(href, quotationKey(quotation))
  return hint?.voiceId ?? (hint && hint.gender !== 'unknown' ? roles[hint.gender] : null) ?? roles.dialogue
}

/**
 * Returns the parts of each sentence, or null when the narrator reads all of it. A quotation may extend over several
 * sentences.
 */
export function voiceParagraph(
  sentences: readonly string[],
  context: VoicingContext,
): (VoicedPart[] | null)[] {
  const paragraph = sentences.join(' ')
  const quotations = findQuotations(paragraph).flatMap((range) => {
    const voiceId = quotationVoice(paragraph.slice(range.start, range.end), context)
    return voiceId ? { ...range, voiceId } : []
  })
  let nextStart = 0
  return sentences.map((sentence) => {
    const parts: VoicedPart[] = []
    let at = nextStart
    const end = at + sentence.length
    nextStart = end + 1
    function readUpTo(until: number, voiceId?: string) {
      const text = paragraph.slice(at, until).trim()
      at = Math.max(at, until)
      if (!hasLetterOrNumber(text)) return
      const last = parts.at(-1)
      if (last && last.voiceId === voiceId) last.text += ` ${text}`
      else parts.push({ text, ...(voiceId && { voiceId }) })
    }
    for (const quotation of quotations) {
      if (quotation.end <= at || quotation.start >= end) continue
      readUpTo(quotation.start)
      readUpTo(Math.min(quotation.end, end), quotation.voiceId)
    }
    readUpTo(end)
    return ifVoiced(parts)
  })
}

/** Groups the texts of consecutive sentences in the same block. */
function groupParagraphs(sentences: readonly Sentence[]): string[][] {
  const paragraphs: string[][] = []
  for (const [index, { text, block }] of sentences.entries())
    if (block !== undefined && block === sentences[index - 1]?.block) paragraphs.at(-1)!.push(text)
    else paragraphs.push([text])
  return paragraphs
}

export const voiceSentences = (
  sentences: readonly Sentence[],
  context: VoicingContext,
): (VoicedPart[] | null)[] =>
  groupParagraphs(sentences).flatMap((paragraph) => voiceParagraph(paragraph, context))

export const cleanParts = (
  parts: VoicedPart[] | null | undefined,
  cleanup: NarrationCleanup,
): VoicedPart[] | null =>
  ifVoiced(
    (parts ?? [])
      .map((part) => ({ ...part, text: applyTextCleanup(part.text, cleanup) }))
      .filter(({ text }) => hasLetterOrNumber(text)),
  )
