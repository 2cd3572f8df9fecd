import { clamp } from 'es-toolkit/math'
import { isEqual } from 'es-toolkit/predicate'
import { numberOrNull } from '#app/lib/json/loose-json.ts'
import { type BookOrbitClient, post } from '#app/services/bookorbit/client.ts'
import {
  array,
  fail,
  id,
  isAbsent,
  isOneOf,
  optionalString,
  record,
  records,
  string,
  strings,
} from '#app/services/bookorbit/validators.ts'

export const CHAPTER_DECISIONS = ['included', 'excluded', 'approved'] as const
/** By the chapter's href. */
export type ChapterDecisions = Record<string, (typeof CHAPTER_DECISIONS)[number]>
export type OrbitJobAction = 'pause' | 'resume' | 'retry' | 'publish' | 'resync' | 'cancel'

export type BookOrbitReadaloudJob = ReturnType<typeof parseJob>
export function parseJob(value: unknown) {
  const job = record(value)
  const jobId = string(job.id)
  if (!/^[\da-f-]{36}$/i.test(jobId)) fail('BookOrbit returned an invalid job identifier.')
  const decisions = record(job.decisions)
  const chapters: ChapterDecisions = {}
  for (const [href, decision] of Object.entries(record(decisions.chapters)))
    if (isOneOf(CHAPTER_DECISIONS, decision)) chapters[href] = decision
  return {
    id: jobId,
    bookId: id(job.bookId),
    status: string(job.status),
    stage: string(job.stage),
    progress: clamp(numberOrNull(job.progress) ?? 0, 0, 100),
    queuePosition: numberOrNull(job.queuePosition),
    canManage: job.canManage === true,
    cancellable: job.cancellable === true,
    pausedAt: optionalString(job.pausedAt),
    errorCode: optionalString(job.errorCode),
    warnings: strings(job.warnings),
    expiresAt: optionalString(job.expiresAt),
    retryableUntil: optionalString(job.retryableUntil),
    decisions: { chapters, audio: array(decisions.audio ?? []) },
  }
}

const parseFiles = (value: unknown) =>
  records(value).map((file) => ({ id: id(file.id), filename: string(file.filename) }))

export type BookOrbitReadaloudCapability = ReturnType<typeof parseCapability>
export function parseCapability(value: unknown) {
  const capability = record(value)
  return {
    eligible: capability.eligible === true,
    reason: optionalString(capability.reason),
    workerAvailable: capability.workerAvailable === true,
    supportedLanguages: strings(capability.supportedLanguages),
    defaultLanguage: optionalString(capability.defaultLanguage),
    epubFiles: parseFiles(capability.epubFiles),
    audioFiles: parseFiles(capability.audioFiles),
    latestJob: isAbsent(capability.latestJob) ? null : parseJob(capability.latestJob),
  }
}

type MaybeJob = Pick<BookOrbitReadaloudJob, 'status'> | null | undefined
export const orbitJobIsRunning = (job: MaybeJob): boolean => isOneOf(['queued', 'processing'], job?.status)
export const orbitJobIsActive = (job: MaybeJob): boolean =>
  orbitJobIsRunning(job) || job?.status === 'awaiting_review'
export const orbitJobIsCompleted = (job: MaybeJob): boolean =>
  isOneOf(['completed', 'completed_with_warnings'], job?.status)

export const orbitCanStart = (capability: BookOrbitReadaloudCapability): boolean =>
  capability.eligible &&
  capability.workerAvailable &&
  capability.epubFiles.length > 0 &&
  capability.audioFiles.length > 0 &&
  !orbitJobIsActive(capability.latestJob)

/** A readaloud can be added to the book only after the user has seen the result of its alignment. */
export const canPublishReadAloud = (
  job: BookOrbitReadaloudJob,
  report: { jobId: string } | undefined,
  chapters: ChapterDecisions,
): boolean =>
  job.canManage &&
  job.status === 'awaiting_review' &&
  report?.jobId === job.id &&
  isEqual(chapters, job.decisions.chapters)

const jobPath = (jobId: string) => `/read-aloud-jobs/${encodeURIComponent(jobId)}`

export const readAloudCapability = async (client: BookOrbitClient, bookId: number) =>
  parseCapability(await client.json(`/books/${bookId}/read-aloud`))

export type AlignmentRequest = {
  epubFileId: number
  /** In listening order. */
  audioFileIds: number[]
  language: string
  granularity: 'sentence' | 'word'
}
export async function createReadAloud(client: BookOrbitClient, bookId: number, request: AlignmentRequest) {
  const { audioFileIds } = request
  if (!audioFileIds.length || new Set(audioFileIds).size < audioFileIds.length)
    fail('Choose the audio files in listening order.')
  return parseJob(await client.json(`/books/${bookId}/read-aloud-jobs`, post(request)))
}

export async function readAloudAction(
  client: BookOrbitClient,
  job: BookOrbitReadaloudJob,
  action: OrbitJobAction,
  chapters = job.decisions.chapters,
) {
  if (!job.canManage) fail('Your account cannot manage this job.')
  if (action === 'cancel') return parseJob(await client.json(jobPath(job.id), { method: 'DELETE' }))
  const options =
    action === 'resync' ? post({ decisions: { ...job.decisions, chapters } }) : { method: 'POST' }
  return parseJob(await client.json(`${jobPath(job.id)}/${action}`, options))
}

export type BookOrbitReadaloudReport = Awaited<ReturnType<typeof readAloudReport>>
export async function readAloudReport(client: BookOrbitClient, jobId: string) {
  const report = record(await client.json(`${jobPath(jobId)}/report`))
  const totals = record(report.totals)
  const total = (name: string) => numberOrNull(totals[name]) ?? '?'
  return {
    jobId,
    summary: `${total('matchedSentences')} of ${total('sentences')} sentences matched; ${total('unalignedTracks')} unaligned audio tracks.`,
    chapters: records(report.chapters).map((chapter) => ({
      href: string(chapter.href),
      title: optionalString(chapter.title) ?? 'Untitled chapter',
      status: string(chapter.status),
      matched: numberOrNull(chapter.matchedSentenceCount) ?? 0,
      total: numberOrNull(chapter.sentenceCount) ?? 0,
      preview: optionalString(chapter.preview),
    })),
  }
}
