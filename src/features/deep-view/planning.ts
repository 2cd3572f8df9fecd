import type { DeepViewJob } from '#app/store/actions.ts'
import { type DeepViewCandidate, type DeepViewSource, hasAudioWantedMark } from './queries.ts'

/** Increase it when indexing finds other names than before: all stored indexes are then outdated. */
export const DEEP_VIEW_ENGINE_VERSION = 1
const NEEDS_DOWNLOAD = 'Download the ebook or the audiobook to index it.'

type BookIndexStatus =
  | { kind: 'indexed'; source: DeepViewSource; stale: boolean }
  | { kind: 'failed'; reason: string }
  | { kind: 'waiting-transcript' }
  | { kind: 'none' }
export type BookIndexOffer =
  | { kind: 'text'; job: DeepViewJob; replacesAudio: boolean }
  | { kind: 'audio'; job: DeepViewJob }
  | { kind: 'none'; need: string | null }
export type BookIndexPlan = {
  entryUuid: string
  members: string[]
  status: BookIndexStatus
  offer: BookIndexOffer
}

/** Of equally suitable copies, the first of `members` is chosen. */
type Entry = { entryUuid: string; members: readonly string[] }
type IndexFacts = Pick<DeepViewCandidate, 'status' | 'engineVersion' | 'source'>
type Copies = readonly DeepViewCandidate[]

const isCurrent = ({ status, engineVersion }: IndexFacts) =>
  status === 'READY' && (engineVersion ?? 0) >= DEEP_VIEW_ENGINE_VERSION
export const hasCurrentIndex = (copy: IndexFacts): boolean => isCurrent(copy) && copy.source !== 'audio'
const hasCurrentAudioIndex = (copy: IndexFacts): boolean => isCurrent(copy) && copy.source === 'audio'
const textFormatOf = ({ ebook, readaloud }: DeepViewCandidate) =>
  ebook ? 'ebook' : readaloud ? 'readaloud' : null
export const isAudioJob = ({ format }: DeepViewJob): boolean => format === 'audiobook'

function copiesFrom(candidates: Copies): (entry: Entry) => Copies {
  const byBook = new Map(candidates.map((candidate) => [candidate.bookUuid, candidate]))
  return ({ members }) => members.flatMap((uuid) => byBook.get(uuid) ?? [])
}

function textJobFor(copies: Copies): DeepViewJob | null {
  for (const copy of copies) {
    const format = textFormatOf(copy)
    if (format) return { bookUuid: copy.bookUuid, format }
  }
  return null
}

function audioJobFor(copies: Copies): DeepViewJob | null {
  const usable = copies.filter(({ audiobook }) => audiobook)
  const transcribed = usable.find(({ transcript }) => transcript === 'COMPLETE')
  const copy = transcribed ?? usable.find(hasAudioWantedMark) ?? usable[0]
  return copy ? { bookUuid: copy.bookUuid, format: 'audiobook', transcribed: !!transcribed } : null
}

function statusOf(copies: Copies): BookIndexStatus {
  const ready = copies.filter(({ status }) => status === 'READY')
  if (ready.some(({ source }) => source !== 'audio'))
    return { kind: 'indexed', source: 'text', stale: !ready.some(hasCurrentIndex) }
  if (ready.some(hasCurrentAudioIndex)) return { kind: 'indexed', source: 'audio', stale: false }
  const wanted = copies.find(hasAudioWantedMark)
  if (wanted?.transcript === 'FAILED') return { kind: 'failed', reason: 'Transcription failed.' }
  if (wanted) return { kind: 'waiting-transcript' }
  if (ready.length) return { kind: 'indexed', source: 'audio', stale: true }
  const failed = copies.find(({ status }) => status === 'ERROR')
  if (failed)
    return {
      kind: 'failed',
      reason: failed.source === 'audio' ? 'The transcript could not be read.' : 'The book could not be read.',
    }
  if (copies.some(({ status }) => status === 'INDEXING'))
    return { kind: 'failed', reason: 'Stopped before it finished.' }
  return { kind: 'none' }
}

function offerFor(copies: Copies, status: BookIndexStatus): BookIndexOffer {
  const nothing = { kind: 'none', need: null } as const
  const index = status.kind === 'indexed' ? status : null
  const textJob = textJobFor(copies)
  if (textJob)
    return index?.source === 'text' && !index.stale
      ? nothing
      : { kind: 'text', job: textJob, replacesAudio: index?.source === 'audio' }
  if (index && (index.source === 'text' || !index.stale)) return nothing
  if (status.kind === 'waiting-transcript') return nothing
  const job = audioJobFor(copies)
  return job ? { kind: 'audio', job } : { kind: 'none', need: NEEDS_DOWNLOAD }
}

/** Returns the state of each entry's index and what the user can do about it. */
export function planBookIndexes(entries: readonly Entry[], candidates: Copies): BookIndexPlan[] {
  const copiesOf = copiesFrom(candidates)
  return entries.map((entry) => {
    const copies = copiesOf(entry)
    const status = statusOf(copies)
    return {
      entryUuid: entry.entryUuid,
      members: [...entry.members],
      status,
      offer: offerFor(copies, status),
    }
  })
}

/** Returns jobs for the entries that have no current index and can get one only from audio. */
export const planAudioIndexJobs = (entries: readonly Entry[], candidates: Copies): DeepViewJob[] =>
  entries
    .map(copiesFrom(candidates))
    .filter((copies) => !copies.some((copy) => textFormatOf(copy) || isCurrent(copy)))
    .flatMap((copies) => audioJobFor(copies) ?? [])

/** Returns the jobs that the user requested earlier and whose transcript is complete now. */
export function resumableAudioJobs(jobs: readonly DeepViewJob[], candidates: Copies): DeepViewJob[] {
  const wanted = new Set(candidates.filter(hasAudioWantedMark).map(({ bookUuid }) => bookUuid))
  return jobs.filter(({ bookUuid, transcribed }) => transcribed && wanted.has(bookUuid))
}
