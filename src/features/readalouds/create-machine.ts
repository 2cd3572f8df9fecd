import type { CreateJob, CreateJobState } from './create-jobs.ts'

/** How long after the upload the server may take to show both files on the book. */
export const REGISTER_BUDGET_MS = 900_000

export type ServerBookFacts = {
  hasEbook: boolean
  hasAudiobook: boolean
  readaloudStatus: string | null
  stage: string | null
  stageProgress: number | null
  queuePosition: number | null
}
export type CreateJobFacts = {
  now: number
  filesOnDevice: boolean
  downloadFailed: boolean
  /** Null when the server couldn't be reached. */
  server: ServerBookFacts | null
  /** The user has removed the server from the app. */
  serverRemoved?: boolean
}
export type CreateJobDecision = {
  state: CreateJobState
  action: 'download' | 'upload' | 'process' | 'notify' | 'poll-server' | 'none'
  error?: string
  /** A retry must upload the files again. */
  startsOver?: boolean
}
type Job = Pick<
  CreateJob,
  'state' | 'alignAfter' | 'uploadedAt' | 'processRequestedAt' | 'paused' | 'notified'
>

const go = (state: CreateJobState, action: CreateJobDecision['action']): CreateJobDecision => ({
  state,
  action,
})
const fail = (error: string): CreateJobDecision => ({ state: 'failed', action: 'none', error })
const afterRegistering = (job: Job) => (job.alignAfter ? go('aligning', 'process') : go('uploaded', 'none'))

const ALIGNMENT_FAILURES: Partial<Record<string, string>> = {
  ERROR: 'Alignment ended in an error on the server.',
  STOPPED: 'Alignment was stopped on the server.',
}

/** Deleted there, or without its files. */
const isGone = (server: ServerBookFacts | null) => server && !server.hasEbook && !server.hasAudiobook
const BOOK_GONE = { ...fail('The server no longer has this book.'), startsOver: true }
const ENDED: readonly CreateJobState[] = ['done', 'failed', 'canceled']

const RULES: Record<CreateJobState, (job: Job, facts: CreateJobFacts) => CreateJobDecision> = {
  downloading(_, { downloadFailed, filesOnDevice }) {
    if (downloadFailed) return fail('A download did not finish.')
    return filesOnDevice ? go('uploading', 'upload') : go('downloading', 'download')
  },
  uploading: (job) =>
    job.uploadedAt === null ? go('uploading', 'upload') : go('registering', 'poll-server'),
  registering(job, { server, now }) {
    if (server?.hasEbook && server.hasAudiobook) return afterRegistering(job)
    return !server || now - (job.uploadedAt ?? now) <= REGISTER_BUDGET_MS
      ? go('registering', 'poll-server')
      : { ...fail('The server did not add the uploaded files to a book.'), startsOver: true }
  },
  uploaded: (job, { server }) => (isGone(server) ? BOOK_GONE : afterRegistering(job)),
  aligning(job, { server }) {
    if (isGone(server)) return BOOK_GONE
    if (job.processRequestedAt === null) return go('aligning', 'process')
    if (server?.readaloudStatus === 'ALIGNED') return go('done', 'notify')
    // Servers report a paused job as stopped
    const failure = !job.paused && ALIGNMENT_FAILURES[server?.readaloudStatus ?? '']
    return failure ? fail(failure) : go('aligning', 'poll-server')
  },
  done: (job) => go('done', job.notified ? 'none' : 'notify'),
  failed: () => go('failed', 'none'),
  canceled: () => go('canceled', 'none'),
}

/** Returns the next state of a job, and what to do there. */
export const decide = (job: Job, facts: CreateJobFacts): CreateJobDecision =>
  facts.serverRemoved && !ENDED.includes(job.state)
    ? fail('Its server was removed from this app.')
    : RULES[job.state](job, facts)

/** Returns the state in which a failed or canceled job continues. */
export function retryState(job: Job): CreateJobState {
  if (job.uploadedAt === null) return 'downloading'
  return job.processRequestedAt !== null || job.alignAfter ? 'aligning' : 'registering'
}
