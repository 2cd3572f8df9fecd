import { logger } from '#app/core/logging/logger.ts'
import {
  BUILT_IN_ENGINE,
  generateWithEngine,
  type RecapEngine,
  recapEngineLabel,
} from '#app/features/language-models/engines.ts'
import { secondsSince } from '#app/features/language-models/requests.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import type { LocalModelRequest, LocalModelResult } from '#app/platform/local-models.ts'
import { listChapterSources } from './chapter-sources.ts'
import { chunkText } from './chunk-text.ts'
import {
  MERGE_INSTRUCTIONS,
  mergePrompt,
  passageInstructions,
  passagePrompt,
  RECAP_ANSWER_TOKENS,
  RECAP_MERGE_TOKENS,
  STORY_SO_FAR_INSTRUCTIONS,
  storySoFarPrompt,
} from './prompts.ts'
import {
  benchTotals,
  chapterLogLine,
  type RecapBenchChapter,
  type RecapBenchPass,
  type RecapBenchResult,
  totalsLogLine,
} from './results.ts'

/** Shorter chapters are front matter, such as a dedication. */
const MIN_CHAPTER_CHARS = 1500
const MAX_UNREADABLE_WARNINGS = 3
const MAX_STORY_LEVELS = 4

export class RecapBenchCancelled extends Error {}

export type RecapBenchOptions = {
  bookUuid: string
  bookTitle: string
  /** How many chapters to summarize. */
  chapters: number
  onChapter?: (chapter: RecapBenchChapter, done: number, total: number) => void
  shouldCancel?: () => boolean
  engine?: RecapEngine
  chunkChars?: number
  answerTokens?: number
}
type Run = { engine: RecapEngine; chunkChars?: number; answerTokens: number; throwIfCancelled: () => void }

const excerpt = (text: string, length: number) => text.slice(0, length).replace(/\s+/g, ' ')

const headingFromText = (text: string) =>
  text
    .split('\n')
    .map((line) => line.trim())
    .find((line) => line.length >= 4 && /[a-z]/i.test(line))
    ?.slice(0, 60)

/** Records each request in `passes`. Only the built-in model refuses requests, and is asked a second time. */
async function askWithRescue(
  engine: RecapEngine,
  request: LocalModelRequest,
  passes: RecapBenchPass[],
  chars: number,
): Promise<LocalModelResult> {
  const answer = await generateWithEngine(engine, request)
  const refused = engine.kind === 'apple' && answer.refused
  passes.push({
    kind: request.instructions === MERGE_INSTRUCTIONS ? 'merge' : 'passage',
    seconds: answer.seconds,
    refused,
    ...(answer.error && { error: answer.error }),
    permissive: !!request.permissive,
    chars,
  })
  return refused && !request.permissive
    ? askWithRescue(engine, { ...request, permissive: true }, passes, chars)
    : answer
}

async function summarizeChapter(
  run: Run,
  index: number,
  heading: string,
  text: string,
): Promise<RecapBenchChapter> {
  const start = performance.now()
  const passages = chunkText(text, run.chunkChars)
  const passes: RecapBenchPass[] = []
  const summaries: string[] = []
  let answer: LocalModelResult | undefined

  for (const [at, passage] of passages.entries()) {
    run.throwIfCancelled()
    const request = {
      instructions: passageInstructions(run.answerTokens),
      prompt: passagePrompt(heading, at, passages.length, passage),
      maxTokens: run.answerTokens,
    }
    answer = await askWithRescue(run.engine, request, passes, passage.length)
    if (answer.text) summaries.push(answer.text)
    const outcome = answer.text ? `"${excerpt(answer.text, 110)}"` : `no text (${answer.error ?? 'refused'})`
    logger.info(
      `[recap-bench] pass ${at + 1}/${passages.length}: ${passage.length} chars in "${excerpt(passage, 70)}" -> ${outcome}`,
    )
  }

  let summary = summaries.join(' ')
  if (summaries.length > 1) {
    const prompt = mergePrompt(heading, summaries)
    const request = { instructions: MERGE_INSTRUCTIONS, prompt, maxTokens: RECAP_MERGE_TOKENS }
    answer = await askWithRescue(run.engine, request, passes, prompt.length)
    summary = answer.text || summary
  }
  return {
    index,
    heading,
    chars: text.length,
    passes,
    seconds: secondsSince(start),
    summary,
    failed: !summary,
    thermalState: answer?.thermalState ?? 'unknown',
    availableMemoryBytes: answer?.availableMemoryBytes ?? 0,
  }
}

/** Combines the summaries. If they don't fit into one request, they are combined in groups first. */
async function writeStorySoFar(engine: RecapEngine, chapters: readonly RecapBenchChapter[]): Promise<string> {
  let lines = chapters
    .filter(({ summary }) => summary)
    .map(({ heading, summary }) => `${heading}: ${summary}`)
  for (let level = 0; level < MAX_STORY_LEVELS; level++) {
    const passages = chunkText(lines.join('\n\n'))
    const answers: string[] = []
    for (const passage of passages) {
      const { text } = await generateWithEngine(engine, {
        instructions: STORY_SO_FAR_INSTRUCTIONS,
        prompt: storySoFarPrompt([passage]),
        maxTokens: RECAP_MERGE_TOKENS,
      })
      if (text) answers.push(text)
    }
    if (!answers.length) break
    lines = answers
    if (passages.length === 1) break
  }
  return lines.join('\n\n')
}

/** Summarizes a book's first chapters and measures the model at it. Nothing is saved. */
export async function runRecapBench({
  bookUuid,
  bookTitle,
  chapters: wanted,
  onChapter,
  shouldCancel,
  engine = BUILT_IN_ENGINE,
  chunkChars,
  answerTokens = RECAP_ANSWER_TOKENS,
}: RecapBenchOptions): Promise<RecapBenchResult> {
  logger.info(
    `[recap-bench] model ${recapEngineLabel(engine)}, "${bookTitle}", ${wanted} chapters` +
      (chunkChars ? `, ${chunkChars}-char passages` : '') +
      (answerTokens === RECAP_ANSWER_TOKENS ? '' : `, ${answerTokens}-token answers`),
  )
  function throwIfCancelled() {
    if (shouldCancel?.()) throw new RecapBenchCancelled()
  }
  const run: Run = { engine, chunkChars, answerTokens, throwIfCancelled }
  const sources = await listChapterSources(bookUuid)
  const start = performance.now()
  const chapters: RecapBenchChapter[] = []
  const skipped = { unreadable: 0, short: 0 }

  for (const source of sources) {
    if (chapters.length >= wanted) break
    throwIfCancelled()
    let text: string
    try {
      text = await source.readText()
    } catch (error) {
      if (++skipped.unreadable <= MAX_UNREADABLE_WARNINGS)
        logger.warn(
          `[recap-bench] could not read "${source.heading ?? 'untitled'}": ${syncErrorMessage(error)}`,
        )
      continue
    }
    if (text.length < MIN_CHAPTER_CHARS) {
      skipped.short++
      continue
    }
    const heading = source.heading ?? headingFromText(text) ?? `Chapter ${chapters.length + 1}`
    const chapter = await summarizeChapter(run, chapters.length, heading, text)
    chapters.push(chapter)
    logger.info(chapterLogLine(chapter))
    onChapter?.(chapter, chapters.length, wanted)
  }

  const storyStart = performance.now()
  const storySoFar = await writeStorySoFar(engine, chapters)
  const result = {
    bookTitle,
    chapters,
    storySoFar,
    storySoFarSeconds: secondsSince(storyStart),
    totalSeconds: secondsSince(start),
  }
  if (!chapters.length)
    logger.warn(
      `[recap-bench] nothing to summarize: ${sources.length} sources, ${skipped.unreadable} unreadable, ${skipped.short} under ${MIN_CHAPTER_CHARS} characters`,
    )
  logger.info(totalsLogLine(benchTotals(result), result.storySoFarSeconds))
  return result
}
