import { isPlainObject } from 'es-toolkit/predicate'
import { withoutFragment } from '#app/lib/publication/hrefs.ts'
import type { AnalysisPassage, Attribution } from './passages.ts'
import { wordsOnly } from './quotations.ts'
import type { Gender } from './roles.ts'

export type AnalysisSpeaker = {
  key: string
  name: string | null
  maleVotes: number
  femaleVotes: number
  lines: number
  sample: string
  /** The voices that the user chose, by engine. */
  voiceIds?: Partial<Record<string, string>>
}
/** The speakers of one book and what they say. */
export type SpeakerAnalysis = {
  version: number
  bookUuid: string
  updatedAt: number
  /** The hrefs of the finished chapters. */
  chapters: string[]
  /** The hash of each finished chapter's text. Earlier versions stored none. */
  hashes?: Record<string, string>
  chaptersTotal: number
  speakers: AnalysisSpeaker[]
  /** The speaker's key by chapter href and quotation key; null where the answers contradict each other. */
  quotes: Record<string, Record<string, string | null>>
}
export type SpeakerLookup = (
  href: string,
  quotationKey: string,
) => { gender: Gender; voiceId: string | null } | null

const ANALYSIS_VERSION = 1
const SAMPLE_LENGTH = 90

export const emptyAnalysis = (bookUuid: string, chaptersTotal: number): SpeakerAnalysis => ({
  version: ANALYSIS_VERSION,
  bookUuid,
  updatedAt: 0,
  chapters: [],
  chaptersTotal,
  speakers: [],
  quotes: {},
})

export function parseAnalysis(text: string, bookUuid: string): SpeakerAnalysis | null {
  try {
    const found: SpeakerAnalysis | null = JSON.parse(text)
    if (found?.version !== ANALYSIS_VERSION || found.bookUuid !== bookUuid) return null
    return Array.isArray(found.speakers) && Array.isArray(found.chapters) && isPlainObject(found.quotes)
      ? found
      : null
  } catch {
    return null
  }
}

export const speakerGender = ({ maleVotes, femaleVotes }: AnalysisSpeaker): Gender =>
  maleVotes === femaleVotes ? 'unknown' : maleVotes > femaleVotes ? 'male' : 'female'

const speakerKey = ({ name, gender }: Attribution): string | null =>
  wordsOnly(name?.toLowerCase() ?? '') || (gender === 'unknown' ? null : `unnamed-${gender}`)

const sampleOf = (words: string) =>
  words.length > SAMPLE_LENGTH ? `${words.slice(0, SAMPLE_LENGTH - 1).trimEnd()}…` : words

/** Adds the answers to the analysis itself. */
export function addAttributions(
  analysis: SpeakerAnalysis,
  href: string,
  passage: AnalysisPassage,
  attributions: readonly Attribution[],
): void {
  const chapter = (analysis.quotes[href] ??= {})
  for (const attribution of attributions) {
    const quote = passage.quotes.find(({ n }) => n === attribution.n)
    const key = speakerKey(attribution)
    if (!quote?.key || !key) continue
    let speaker = analysis.speakers.find((known) => known.key === key)
    if (!speaker) {
      speaker = {
        key,
        name: attribution.name,
        maleVotes: 0,
        femaleVotes: 0,
        lines: 0,
        sample: sampleOf(quote.text),
      }
      analysis.speakers.push(speaker)
    }
    speaker.lines++
    if (attribution.gender !== 'unknown') speaker[`${attribution.gender}Votes`]++
    chapter[quote.key] = Object.hasOwn(chapter, quote.key) && chapter[quote.key] !== key ? null : key
  }
}

/** For a chapter whose text has changed. Keeps the speakers for whom the user has picked a voice. */
export function forgetChapter(analysis: SpeakerAnalysis, href: string): void {
  const keys = Object.values(analysis.quotes[href] ?? {})
  for (const speaker of analysis.speakers) speaker.lines -= keys.filter((key) => key === speaker.key).length
  analysis.speakers = analysis.speakers.filter(({ lines, voiceIds }) => lines > 0 || voiceIds)
  analysis.chapters = analysis.chapters.filter((chapter) => chapter !== href)
  delete analysis.quotes[href]
}

/** Returns named speakers first, then sorts by their number of lines. */
export const sortedSpeakers = ({ speakers }: Pick<SpeakerAnalysis, 'speakers'>): AnalysisSpeaker[] =>
  speakers.toSorted((a, b) => Number(!a.name) - Number(!b.name) || b.lines - a.lines)

const fileOf = (href: string) => withoutFragment(href).replace(/^\/+/, '')

/** Words that aren't found in the chapter are searched in the whole book, if all chapters agree on them. */
export function speakerLookup(
  { quotes, speakers }: SpeakerAnalysis,
  engine: string,
  canUse: (voiceId: string) => boolean = () => true,
): SpeakerLookup {
  const chapters = new Map(
    Object.entries(quotes).map(([href, keys]) => [fileOf(href), new Map(Object.entries(keys))]),
  )
  const inBook = new Map<string, string | null>()
  for (const [quote, speaker] of Object.values(quotes).flatMap((keys) => Object.entries(keys)))
    inBook.set(quote, inBook.has(quote) && inBook.get(quote) !== speaker ? null : speaker)
  return (href, quote) => {
    const chapter = chapters.get(fileOf(href))
    const key = (chapter?.has(quote) ? chapter : inBook).get(quote)
    const speaker = speakers.find((known) => known.key === key)
    if (!speaker) return null
    const voiceId = speaker.voiceIds?.[engine]
    return { gender: speakerGender(speaker), voiceId: voiceId && canUse(voiceId) ? voiceId : null }
  }
}
