import { logger } from '#app/core/logging/logger.ts'
import { fetchFailureKind } from '#app/core/reporting/noise.ts'
import { firstThisLaunch } from '#app/core/reporting/report-helpers.ts'
import { getBook } from '#app/database/entries/entry-books.ts'
import { findServer } from '#app/database/servers/servers.ts'
import { SERVER_AWAY } from '#app/features/library/creation-view.ts'
import { createSerializer } from '#app/lib/async/serialized.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { randomUUID } from '#app/platform/random.ts'
import { canCreateReadaloudOn } from '#app/services/storyteller/permissions.ts'
import type { readaloudCreateJobAction, readaloudCreateRequested } from '#app/store/actions.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { prepareNoticeToast } from '#app/store/undo-toast.ts'
import { cancelRequestedDownloads, forgetRequestedFormats, requestDownloads } from './create-downloads.ts'
import { jobUploadBytes, localFacts, serverFacts } from './create-facts.ts'
import { machineFailureCause, readaloudCreateFailed } from './create-failures.ts'
import {
  type CreateJob,
  type CreateJobState,
  getCreateJob,
  insertCreateJob,
  isTerminal,
  latestCreateJobForEntry,
  listActiveCreateJobs,
  updateCreateJob,
  updateCreateJobIf,
} from './create-jobs.ts'
import { decide, retryState } from './create-machine.ts'
import { planReadaloudCreate, type UploadFormat } from './create-plan.ts'
import {
  cancelProcessing,
  finish,
  linkServerCopy,
  requestProcessing,
  runUpload,
  serverQueueAction,
} from './create-steps.ts'

const POLL_DELAYS_MS: Partial<Record<CreateJobState, number>> = { downloading: 5000, registering: 10_000 }
const DEFAULT_POLL_DELAY_MS = 20_000
const AFTER_THROW_MS = 30_000
const MAX_DECISIONS = 6
const SERVER_STATES = new Set<CreateJobState>(['registering', 'uploaded', 'aligning'])
const POLLED_STATES = SERVER_STATES.difference(new Set(['uploaded']))

/** Everything that must survive a restart is in the job rows. */
const runner: {
  /** The jobs that are being processed. `again` is true when another pass was requested during this one. */
  running: Map<string, { again: boolean }>
  uploads: Map<string, AbortController>
  timer?: { id: ReturnType<typeof setTimeout>; deadline: number }
} = { running: new Map(), uploads: new Map() }
const serialized = createSerializer()

/** All jobs share one timer, which is set to the earliest deadline. */
function scheduleTick(dispatch: AppDispatch, delayMs: number): void {
  const deadline = Date.now() + delayMs
  if (runner.timer && runner.timer.deadline <= deadline) return
  clearTimeout(runner.timer?.id)
  const id = setTimeout(() => {
    runner.timer = undefined
    advanceAll(dispatch).catch(() => scheduleTick(dispatch, AFTER_THROW_MS))
  }, delayMs)
  runner.timer = { id, deadline }
}

export async function advanceAll(dispatch: AppDispatch): Promise<void> {
  await Promise.all((await listActiveCreateJobs()).map(({ uuid }) => advance(dispatch, uuid)))
}

/** Performs one step of a job. Returns whether the next one can follow at once. */
async function step(dispatch: AppDispatch, job: CreateJob): Promise<boolean> {
  const local = job.state === 'downloading' ? await localFacts(job) : null
  const serverRemoved = !(await findServer(job.serverUuid))
  const server = SERVER_STATES.has(job.state) && !serverRemoved ? await serverFacts(dispatch, job) : null
  // It can't have added the uploaded files while it was away
  const isBack = server && job.state === 'registering' && job.stage === SERVER_AWAY
  const uploadedAt = isBack ? Date.now() : job.uploadedAt
  const facts = {
    now: Date.now(),
    filesOnDevice: !local?.missing.length,
    downloadFailed: local?.failed ?? false,
    server,
    serverRemoved,
  }
  const decision = decide({ ...job, uploadedAt }, facts)
  const { state, action } = decision
  const error = [decision.error, local?.failureReason && `${local.failureReason}.`].filter(Boolean).join(' ')
  // The row says so until the server answers
  const isAway = POLLED_STATES.has(job.state) && !serverRemoved && !server
  const change = {
    ...(isAway !== (job.stage === SERVER_AWAY) && { stage: isAway ? SERVER_AWAY : null }),
    ...(state !== job.state && { state }),
    ...(error && { error }),
    ...(isBack && { uploadedAt }),
    ...(decision.startsOver && { uploadedAt: null }),
    ...(local && { progress: state === 'uploading' ? 0 : local.progress }),
    ...(server &&
      state === 'aligning' && {
        stage: server.readaloudStatus === 'QUEUED' ? 'QUEUED' : server.stage,
        queuePosition: server.queuePosition,
        progress: server.stageProgress ?? 0,
      }),
  }
  if (Object.keys(change).length) {
    const asDecidedOn = { state: job.state, paused: job.paused }
    if (!(await updateCreateJobIf(asDecidedOn, job.uuid, change))) return true
  }
  if (job.state === 'registering' && (state === 'aligning' || state === 'uploaded'))
    await linkServerCopy(dispatch, job)
  if (state !== job.state)
    logger.info(`[readaloud-create] ${job.state} -> ${state}${error ? `: ${error}` : ''}`)
  const cause = error && machineFailureCause(job.state, error)
  if (cause)
    logger.error(
      '[readaloud-create] job failed',
      readaloudCreateFailed(job.state, cause, error, { bytes: await jobUploadBytes(job) }),
    )

  if (action === 'none') return false
  if (action === 'download' || action === 'poll-server') {
    const refusal = await requestDownloads(dispatch, job, local?.pending ?? [])
    if (refusal) {
      await updateCreateJobIf({ state }, job.uuid, { state: 'failed', error: refusal })
      return false
    }
    scheduleTick(dispatch, POLL_DELAYS_MS[state] ?? DEFAULT_POLL_DELAY_MS)
    return false
  }
  if (action === 'upload') {
    await forgetRequestedFormats(job)
    const controller = new AbortController()
    runner.uploads.set(job.uuid, controller)
    await runUpload(dispatch, job, controller.signal).finally(() => runner.uploads.delete(job.uuid))
  } else await (action === 'process' ? requestProcessing : finish)(dispatch, job)
  return action !== 'notify'
}

/** Processes a job until it has to wait. Only one pass runs per job. */
async function advance(dispatch: AppDispatch, jobUuid: string): Promise<void> {
  if (runner.running.has(jobUuid)) return
  const pass = { again: false }
  runner.running.set(jobUuid, pass)
  let job: CreateJob | null = null
  try {
    for (let decisions = 0; decisions < MAX_DECISIONS; decisions++) {
      pass.again = false
      job = await getCreateJob(jobUuid)
      if (!job || (!(await step(dispatch, job)) && !pass.again)) return
    }
    scheduleTick(dispatch, DEFAULT_POLL_DELAY_MS)
  } catch (error) {
    logger.warn(`[readaloud-create] step failed: ${syncErrorMessage(error)}`)
    if (job && fetchFailureKind(error) !== 'network' && firstThisLaunch(`readaloud-step:${jobUuid}`))
      logger.error('[readaloud-create] step threw', readaloudCreateFailed(job.state, 'exception', error))
    scheduleTick(dispatch, AFTER_THROW_MS)
  } finally {
    runner.running.delete(jobUuid)
  }
}

type CreateRequest = ReturnType<typeof readaloudCreateRequested>['payload']

/** Returns the reason when there is nothing to start. */
async function createJob(request: CreateRequest): Promise<CreateJob | string> {
  const server = await findServer(request.serverUuid)
  if (!server || !canCreateReadaloudOn(server)) {
    logger.info('[readaloud-create] not started: no access to create on this server')
    return "You can't create readalouds on this server."
  }
  const sources = (await getBook(request.entryBookUuid))?.sources
  if (!sources) return 'This book is no longer in your library.'
  const latest = await latestCreateJobForEntry(sources.map((copy) => copy.bookUuid))
  if (latest && !isTerminal(latest.state)) {
    logger.info('[readaloud-create] a job is already running for this book')
    return 'A readaloud of this book is being created already.'
  }
  const plan = planReadaloudCreate(sources, server.uuid)
  if (!plan.ok) {
    logger.warn(`[readaloud-create] cannot plan: ${plan.reason}`)
    return plan.reason
  }
  const holderOf = (format: UploadFormat) =>
    plan.uploads.find((upload) => upload.format === format)?.holderUuid ?? null
  const job = await insertCreateJob({
    ...request,
    targetServerBookUuid: plan.targetServerBookUuid ?? randomUUID(),
    ebookHolderUuid: holderOf('ebook'),
    audiobookHolderUuid: holderOf('audiobook'),
  })
  logger.info('[readaloud-create] job created', {
    job: job.uuid,
    target: job.targetServerBookUuid,
    uploads: plan.uploads.map(({ format, holderUuid }) => `${format}:${holderUuid}`),
    alreadyOnServer: plan.alreadyOnServer,
  })
  return job
}

export async function startCreateJob(dispatch: AppDispatch, request: CreateRequest): Promise<void> {
  // One at a time, so that a double tap doesn't create two jobs
  const job = await serialized('create', () => createJob(request))
  if (typeof job === 'string') return void dispatch(prepareNoticeToast(job))
  await advance(dispatch, job.uuid)
}

async function cancelJob(dispatch: AppDispatch, job: CreateJob): Promise<void> {
  // First, because the running pass would start the upload again
  await updateCreateJob(job.uuid, { state: 'canceled', error: null })
  runner.uploads.get(job.uuid)?.abort()
  if (job.state === 'aligning' && job.processRequestedAt !== null) await cancelProcessing(dispatch, job)
  if (job.state === 'downloading')
    await cancelRequestedDownloads(dispatch, job, (await localFacts(job)).missing)
}

async function retryJob(job: CreateJob): Promise<void> {
  const state = retryState(job)
  await forgetRequestedFormats(job)
  await updateCreateJob(job.uuid, {
    state,
    error: null,
    processRequestedAt: null,
    paused: 0,
    ...(state === 'registering' && { uploadedAt: Date.now() }),
  })
}

export async function actOnCreateJob(
  dispatch: AppDispatch,
  { jobUuid, action }: ReturnType<typeof readaloudCreateJobAction>['payload'],
): Promise<void> {
  const job = await getCreateJob(jobUuid)
  if (!job) return
  if (action === 'align') await updateCreateJob(jobUuid, { alignAfter: 1 })
  else if (action === 'cancel') await cancelJob(dispatch, job)
  else if (action === 'retry') {
    if (job.state !== 'failed' && job.state !== 'canceled') return
    await retryJob(job)
  } else {
    // Before the server stops, because a pass that reads its state then would take the job for failed
    if (action === 'pause') await updateCreateJob(jobUuid, { paused: 1 })
    const isDone = await serverQueueAction(dispatch, job, action)
    if (action === (isDone ? 'resume' : 'pause')) await updateCreateJob(jobUuid, { paused: 0 })
  }
  const pass = runner.running.get(jobUuid)
  if (pass) pass.again = true
  else await advance(dispatch, jobUuid)
}
