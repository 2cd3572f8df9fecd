import { logger } from '#app/core/logging/logger.ts'
import { db } from '#app/database/handles.ts'
import { lecternNarration } from '#app/platform/speech/narration.ts'
import { files } from '#app/platform/storage/files.ts'
import { dataDirectory } from '#app/platform/storage/folders.ts'
import { parseAnalysis, type SpeakerAnalysis, type SpeakerLookup, speakerLookup } from './analysis.ts'

/** The loaded analyses. Null means that the book has none. */
const analyses = new Map<string, SpeakerAnalysis | null>()
const subscribers = new Set<(bookUuid: string) => void>()

const fileOf = (bookUuid: string) => `${dataDirectory}CharacterVoices/${bookUuid}.json`
const notify = (bookUuid: string) => subscribers.forEach((subscriber) => subscriber(bookUuid))

async function readAnalysis(bookUuid: string): Promise<SpeakerAnalysis | null> {
  try {
    const file = fileOf(bookUuid)
    return (await files.exists(file)) ? parseAnalysis(await files.readText(file), bookUuid) : null
  } catch (error) {
    logger.warn(`[voices] could not read a saved speaker check: ${String(error)}`)
    return null
  }
}

/** The size of the ebook as it was downloaded, which tells its editions apart. */
export async function readEbookBytes(bookUuid: string): Promise<number | undefined> {
  const ebook = await db
    .selectFrom('ebook')
    .select('downloadedBytes')
    .where('bookUuid', '=', bookUuid)
    .executeTakeFirst()
  return ebook?.downloadedBytes ?? undefined
}

export const cachedAnalysis = (bookUuid: string): SpeakerAnalysis | null | undefined => analyses.get(bookUuid)

export async function loadAnalysis(bookUuid: string): Promise<SpeakerAnalysis | null> {
  if (!analyses.has(bookUuid)) {
    const saved = await readAnalysis(bookUuid)
    // A newer one may have been stored during the read
    if (!analyses.has(bookUuid)) analyses.set(bookUuid, saved)
  }
  const analysis = cachedAnalysis(bookUuid) ?? null
  const bytes = analysis?.ebookBytes && (await readEbookBytes(bookUuid))
  if (!bytes || bytes === analysis.ebookBytes) return analysis
  // The book's server has replaced the ebook
  await removeAnalysis(bookUuid)
  return null
}

/** Saves an analysis. The object is also cached, so don't change it afterwards. */
export async function saveAnalysis(analysis: SpeakerAnalysis): Promise<void> {
  analyses.set(analysis.bookUuid, analysis)
  await lecternNarration.writeText(fileOf(analysis.bookUuid), JSON.stringify(analysis))
  notify(analysis.bookUuid)
}

export async function removeAnalysis(bookUuid: string): Promise<void> {
  analyses.set(bookUuid, null)
  await files
    .deleteAsync(fileOf(bookUuid), { idempotent: true })
    .catch((error: unknown) =>
      logger.warn(`[voices] could not delete a saved speaker check: ${String(error)}`),
    )
  notify(bookUuid)
}

export function subscribeAnalysisStore(subscriber: (bookUuid: string) => void): () => void {
  subscribers.add(subscriber)
  return () => void subscribers.delete(subscriber)
}

/** Returns a lookup that uses new results of a running analysis, so that a narration benefits from it. */
export function liveSpeakerLookup(
  bookUuid: string,
  engine: string,
  canUse: (voiceId: string) => boolean,
): SpeakerLookup {
  let built: { analysis: SpeakerAnalysis; lookup: SpeakerLookup } | undefined
  return (href, quotationKey) => {
    const analysis = cachedAnalysis(bookUuid)
    if (!analysis) return null
    if (built?.analysis !== analysis) built = { analysis, lookup: speakerLookup(analysis, engine, canUse) }
    return built.lookup(href, quotationKey)
  }
}
