import { compact, union } from 'es-toolkit/array'
import { isEqual } from 'es-toolkit/predicate'
import { hasBookStorageInfo } from '#app/core/files/storage-layout.ts'
import { logger } from '#app/core/logging/logger.ts'
import { readBookFile } from '#app/database/storage/book-files.ts'
import { holdFiles } from '#app/database/storage/kept-books.ts'
import { recoverFiles } from '#app/features/downloads/verify-files.ts'
import { generateWithLocalModel, localModelAvailability } from '#app/features/language-models/local-model.ts'
import {
  findStartChapter,
  getNarrationSource,
  narrationChapterOrder,
  narrationChapters,
  yieldToUi,
} from '#app/features/narration/source.ts'
import { createListeners } from '#app/lib/async/listeners.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { fnv1a } from '#app/lib/errors/redaction.ts'
import { isUnloadedChapter } from '#app/lib/publication/unloaded-chapter.ts'
import { chapterParagraphTexts } from '#app/lib/speech/segment-chapter.ts'
import type { LocalModelAvailability } from '#app/platform/local-models.ts'
import { DEVICE } from '#app/platform/system.ts'
import { cachedAnalysis, loadAnalysis, saveAnalysis } from './analysis-store.ts'
import { addAttributions, emptyAnalysis, forgetChapter, type SpeakerAnalysis } from './analysis.ts'
import {
  ANALYSIS_INSTRUCTIONS,
  type AnalysisPassage,
  answerTokens,
  buildPassages,
  parseAttributions,
  passagePrompt,
} from './passages.ts'

type AnalysisRun = {
  bookUuid: string
  status: 'running' | 'done' | 'stopped' | 'failed'
  chaptersDone: number
  chaptersTotal: number
  error?: string
}

const UNAVAILABLE_TEXTS: Partial<Record<string, string>> = {
  deviceNotEligible: `This ${DEVICE} can’t check who is speaking, so dialogue is read in the dialogue voice.`,
  appleIntelligenceNotEnabled:
    'Turn on your phone’s on-device intelligence in the Settings app to check who is speaking.',
  modelNotDownloaded:
    'Checking who is speaking needs the Language Model in This Book’s Cast. Until it is downloaded, dialogue is read in the dialogue voice.',
  modelNotReady: 'Your phone’s on-device model is still getting ready. Try again later.',
}
export const unavailableMessage = ({ available, reason = 'os' }: LocalModelAvailability): string | null =>
  available
    ? null
    : (UNAVAILABLE_TEXTS[reason] ??
      'Checking who is speaking needs a newer phone or a software update. Until then, dialogue is read in the dialogue voice.')

const UNREADABLE_CHAPTERS =
  'Some chapters could not be read. Download the ebook again to check who is speaking in them.'

const latest: {
  run: AnalysisRun | null
  stopRequested: boolean
  /** The book that was turned away last. */
  next: string | null
} = { run: null, stopRequested: false, next: null }
const subscribers = createListeners()
export const subscribeAnalysisRun = subscribers.add

function publish(bookUuid: string, change: Partial<AnalysisRun>): void {
  latest.run = { bookUuid, status: 'running', chaptersDone: 0, chaptersTotal: 0, ...latest.run, ...change }
  subscribers.call()
}

export const analysisRun = (bookUuid: string): AnalysisRun | null =>
  latest.run?.bookUuid === bookUuid ? latest.run : null

/** Returns the other book that is being analysed, which this one has to wait for. */
export const analyzedBefore = (bookUuid: string): string | null =>
  latest.run?.status === 'running' && latest.run.bookUuid !== bookUuid ? latest.run.bookUuid : null

holdFiles(() => (latest.run?.status === 'running' ? compact([latest.run.bookUuid, latest.next]) : []))

export function stopAnalysis(bookUuid: string): void {
  if (analysisRun(bookUuid)?.status === 'running') latest.stopRequested = true
}

async function requireModel(): Promise<void> {
  const unavailable = unavailableMessage(await localModelAvailability())
  if (unavailable) throw new Error(unavailable)
}

async function askAbout(passage: AnalysisPassage, { speakers }: SpeakerAnalysis) {
  const request = {
    instructions: ANALYSIS_INSTRUCTIONS,
    prompt: passagePrompt(passage, speakers),
    maxTokens: answerTokens(passage),
    temperature: 0,
  }
  let answer = await generateWithLocalModel(request)
  if (answer.refused) answer = await generateWithLocalModel({ ...request, permissive: true })
  if (answer.error && !answer.refused) {
    logger.info(`[voices] a passage went unanswered: ${answer.error}`)
    // The model may have been deleted
    await requireModel()
  }
  return answer
}

async function analyzeChapter(
  analysis: SpeakerAnalysis,
  href: string,
  paragraphs: readonly string[],
): Promise<void> {
  for (const passage of buildPassages(paragraphs)) {
    if (latest.stopRequested) return
    const { text, thermalState } = await askAbout(passage, analysis)
    addAttributions(analysis, href, passage, parseAttributions(text, passage.quotes.length))
    if (thermalState === 'critical') throw new Error('Your device is too warm. Try again once it cools.')
  }
}

/** Returns a copy to save, with the voices that the user has chosen since the run began. */
function withPickedVoices(analysis: SpeakerAnalysis, bookUuid: string): SpeakerAnalysis {
  const copy = structuredClone(analysis)
  const saved = cachedAnalysis(bookUuid)?.speakers
  for (const speaker of copy.speakers)
    speaker.voiceIds = saved?.find(({ key }) => key === speaker.key)?.voiceIds
  return copy
}

async function analyzeBook(bookUuid: string): Promise<void> {
  await requireModel()
  const source = await getNarrationSource(bookUuid)
  if (!source?.manifest || source.ebookDownloadStatus !== 'DOWNLOADED')
    throw new Error('Download the ebook first to check who is speaking.')

  await recoverFiles({ bookUuid, format: 'ebook' })
  const chapters = narrationChapters(source.manifest)
  const chaptersTotal = chapters.length
  const saved = (await loadAnalysis(bookUuid)) ?? emptyAnalysis(bookUuid, chaptersTotal)
  const hashes = { ...saved.hashes }
  // The stored list can be that of a linked copy with other chapters, but each analysed chapter has its hash
  const analysed = union(saved.chapters, Object.keys(hashes))
  const own = analysed.filter((href) => chapters.some((chapter) => chapter.href === href))
  const analysis = { ...structuredClone(saved), chapters: own, chaptersTotal, hashes }
  let isIncomplete = false
  for (const index of narrationChapterOrder(
    [...chapters.keys()],
    findStartChapter(chapters, source.locatorHref),
  )) {
    const { href } = chapters[index]!
    publish(bookUuid, { chaptersDone: analysis.chapters.length, chaptersTotal })
    await yieldToUi()
    const markup = await readBookFile(bookUuid, 'ebook', href).catch(() => '')
    if (!markup) {
      isIncomplete ||= !analysis.chapters.includes(href)
      continue
    }
    // It is analysed once its text is here
    if (isUnloadedChapter(markup)) continue
    const paragraphs = chapterParagraphTexts(markup)
    const hash = fnv1a(paragraphs.join('\n'))
    if (analysis.chapters.includes(href)) {
      if ((analysis.hashes[href] ??= hash) === hash) continue
      forgetChapter(analysis, href)
    }
    await analyzeChapter(analysis, href, paragraphs)
    // It may have been deleted meanwhile
    if (!hasBookStorageInfo(bookUuid)) latest.stopRequested = true
    if (latest.stopRequested) break
    analysis.chapters.push(href)
    analysis.hashes[href] = hash
    analysis.updatedAt = Date.now()
    await saveAnalysis(withPickedVoices(analysis, bookUuid))
  }
  // Hashes are new in an earlier version's results, and the list of chapters in those of a linked copy
  if (!latest.stopRequested && !isEqual(analysis, { hashes: {}, ...saved }))
    await saveAnalysis(withPickedVoices(analysis, bookUuid))
  if (isIncomplete && !latest.stopRequested) throw new Error(UNREADABLE_CHAPTERS)
  const status = latest.stopRequested ? 'stopped' : 'done'
  publish(bookUuid, { status, chaptersDone: analysis.chapters.length, chaptersTotal })
}

/**
 * Starts an analysis. Never rejects: the result is in the run's state. While another book is being analysed, the last
 * one that was asked for waits until that ends.
 */
export async function startAnalysis(bookUuid: string): Promise<void> {
  if (latest.run?.status === 'running') {
    if (latest.run.bookUuid !== bookUuid) latest.next = bookUuid
    return
  }
  latest.run = null
  latest.stopRequested = false
  publish(bookUuid, {})
  try {
    await analyzeBook(bookUuid)
  } catch (thrown) {
    const error = syncErrorMessage(thrown)
    logger.warn(`[voices] speaker check stopped: ${error}`)
    publish(bookUuid, { status: 'failed', error })
  }
  const { next } = latest
  latest.next = null
  if (next) void startAnalysis(next)
}
