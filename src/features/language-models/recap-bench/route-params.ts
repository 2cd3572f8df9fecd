import { GGUF_MODELS, LITERT_MODELS } from '#app/features/language-models/catalog.ts'
import { BUILT_IN_ENGINE, type RecapEngine } from '#app/features/language-models/engines.ts'

export const CHAPTER_CHOICES = [3, 5, 10, 20]

export type BenchParams = Partial<Record<'book' | 'model' | 'run' | 'chunk' | 'tokens' | 'download', string>>

export function engineForModel(model = ''): RecapEngine {
  if (GGUF_MODELS.some(({ id }) => id === model)) return { kind: 'gguf', model }
  if (LITERT_MODELS.some(({ id }) => id === model)) return { kind: 'litert', model }
  return BUILT_IN_ENGINE
}

function positiveInteger(text: string | undefined): number | undefined {
  const value = Number(text)
  return Number.isInteger(value) && value > 0 ? value : undefined
}

/** A link can set up and start a whole run, for scripted measurements. */
export const parseBenchParams = (params: BenchParams) => ({
  bookUuid: params.book,
  engine: engineForModel(params.model),
  autorunChapters: CHAPTER_CHOICES.find((count) => String(count) === params.run),
  chunkChars: positiveInteger(params.chunk),
  answerTokens: positiveInteger(params.tokens),
  autoDownload: params.download === '1',
})
