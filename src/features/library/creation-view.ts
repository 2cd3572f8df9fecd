import { clamp } from 'es-toolkit/math'

export type CreationMenuKey = 'pause' | 'resume' | 'front' | 'retry' | 'cancel'
/** What the format row of a readaloud shows while it is being made. */
export type CreationView = {
  subtitle: string
  action: 'align' | 'retry' | 'review' | null
  menu: CreationMenuKey[]
  /** Whole percent. */
  progress: number | null
}
export type CreationJob = {
  uuid: string
  state: string
  /** 0 to 1. */
  progress: number | null
  stage: string | null
  queuePosition: number | null
  error: string | null
  paused: boolean
  processRequestedAt: number | null
}

/** The stage of a job whose server can't be reached. */
export const SERVER_AWAY = 'SERVER_AWAY'

type Stage = string | null | undefined
const ALIGNMENT_STAGES = [
  { id: 'SPLIT_TRACKS', label: 'Preparing audio', verb: 'Preparing' },
  { id: 'TRANSCRIBE_CHAPTERS', label: 'Transcribing chapters', verb: 'Transcribing' },
  { id: 'SYNC_CHAPTERS', label: 'Syncing chapters', verb: 'Syncing' },
]
const findStage = (stage: Stage) => ALIGNMENT_STAGES.find(({ id }) => id === stage)

export const formatAlignmentStageLabel = (stage: Stage): string => findStage(stage)?.label ?? 'Processing'
export const formatAlignmentStageVerb = (stage: Stage): string => findStage(stage)?.verb ?? 'Processing'
export function formatAlignmentStageWithStep(stage: Stage): string | null {
  const found = findStage(stage)
  return found
    ? `Step ${ALIGNMENT_STAGES.indexOf(found) + 1} of ${ALIGNMENT_STAGES.length} - ${found.label}`
    : null
}

export const isAlignmentActiveStatus = (status: string | null | undefined): boolean =>
  status === 'CREATED' || status === 'QUEUED' || status === 'PROCESSING'

/** Servers report progress as a fraction or as a percentage: a value up to 1 is taken as a fraction. Not rounded. */
export const toExactPercent = (value: number | null | undefined): number =>
  value && Number.isFinite(value) ? clamp(value <= 1 ? value * 100 : value, 0, 100) : 0
export const toProgressPercent = (value: number | null | undefined): number =>
  Math.round(toExactPercent(value))

const view = (subtitle: string, rest: Partial<CreationView> = {}): CreationView => ({
  subtitle,
  action: null,
  menu: ['cancel'],
  progress: null,
  ...rest,
})

function aligningView(job: CreationJob, server: string, serverQueue: boolean, percent: number): CreationView {
  const waiting = job.stage === 'QUEUED'
  const controls: CreationMenuKey[] = job.paused ? ['resume'] : waiting ? ['pause', 'front'] : ['pause']
  const menu: CreationMenuKey[] = [...(serverQueue ? controls : []), 'cancel']
  if (job.paused) return view(`Paused on ${server}`, { menu })
  if (job.processRequestedAt === null || job.stage === null)
    return view(`Starting alignment on ${server}`, { menu })
  if (!waiting)
    return view(`${formatAlignmentStageLabel(job.stage)} on ${server}, ${percent}%`, {
      menu,
      progress: percent,
    })
  const place = (job.queuePosition ?? 0) > 1 ? `number ${job.queuePosition}` : 'next'
  return view(`Waiting on ${server}, ${place} in line`, { menu })
}

/** `serverQueue` is true when the server's queue could be read, so that the job can be paused and moved. */
export function creationRowView(job: CreationJob, server: string, serverQueue: boolean): CreationView | null {
  const percent = clamp(Math.round((job.progress || 0) * 100), 0, 100)
  if (job.stage === SERVER_AWAY && ['registering', 'aligning'].includes(job.state))
    return view(`${server} can't be reached. This goes on once it is back.`)
  switch (job.state) {
    case 'downloading':
      return view(`Downloading to upload, ${percent}%`, { progress: percent })
    case 'uploading':
      return view(`Uploading to ${server}, ${percent}%`, { progress: percent })
    case 'registering':
      return view(`Uploaded. Waiting for ${server} to add it`)
    case 'uploaded':
      return view(`On ${server}. Align when you're ready`, { action: 'align' })
    case 'aligning':
      return aligningView(job, server, serverQueue, percent)
    case 'done':
      return view(`Aligned on ${server}. Adding it to your library`, { menu: [] })
    case 'failed':
      return view(job.error ?? "Didn't finish", { action: 'retry' })
    default:
      return null
  }
}
