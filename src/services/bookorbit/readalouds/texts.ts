import type { CreationMenuKey, CreationView } from '#app/features/library/creation-view.ts'
import { isRecord } from '#app/lib/json/is-record.ts'
import { textOrNull } from '#app/lib/json/loose-json.ts'
import type { BookOrbitReadaloudCapability, BookOrbitReadaloudJob } from './alignment.ts'

type Texts = Partial<Record<string, string>>
const STAGES: Texts = {
  queued: 'Waiting',
  preparing_audio: 'Preparing the audio',
  downloading_model: 'Getting ready',
  generating_emissions: 'Listening to the audio',
  marking_up_ebook: 'Marking up the ebook',
  aligning: 'Matching the text to the audio',
  validating: 'Checking the result',
  awaiting_review: 'Ready to review',
  publishing: 'Adding it to the book',
  completed: 'Done',
}
const ERRORS: Texts = {
  worker_unavailable: "BookOrbit's alignment worker isn't running.",
  worker_incompatible: "BookOrbit's alignment worker needs updating to match the server.",
  worker_crashed: "BookOrbit's alignment worker stopped partway.",
  library_not_mounted: "BookOrbit can't reach this book's library folder.",
  source_missing: 'A file BookOrbit was using is gone from the library.',
  source_changed: 'A file changed on the server while it was being aligned.',
  invalid_source: "BookOrbit couldn't read one of the files.",
  unsupported_language: "BookOrbit can't align books in this language.",
  insufficient_storage: 'The BookOrbit server ran out of space.',
  audio_processing_failed: "BookOrbit couldn't process the audio.",
  model_download_failed: "BookOrbit couldn't download what it needs to align.",
  inference_failed: "BookOrbit couldn't listen through the audio.",
  markup_failed: "BookOrbit couldn't prepare the ebook.",
  alignment_failed: "The text and the audio didn't line up.",
  invalid_output: "The finished readaloud didn't pass BookOrbit's checks.",
  publication_failed: "BookOrbit couldn't add the readaloud to the book.",
  review_expired: "The review wasn't finished in time, so it was discarded.",
  discarded: 'The result was discarded.',
  cancelled: 'Stopped.',
}
const REASONS: Texts = {
  ...ERRORS,
  library_read_only: "This book's BookOrbit library is read-only.",
  worker_not_configured: 'BookOrbit has no alignment worker set up.',
  book_missing: 'BookOrbit no longer has this book.',
  no_epub: 'BookOrbit has no EPUB for this book.',
  no_audiobook: 'BookOrbit has no audiobook for this book.',
  too_many_audio_files: 'The audiobook has too many files to align.',
  single_file_library: "This library keeps one file per book, so there's no room for a readaloud.",
  epub_not_allowed: "This library doesn't take EPUB files.",
  job_active: 'BookOrbit is already making this readaloud.',
}

const orbitStageLabel = (stage: string): string => STAGES[stage] ?? 'Working'
const orbitErrorText = (code: string | null): string => ERRORS[code ?? ''] ?? "BookOrbit couldn't finish it."

export const orbitIneligibleText = ({ reason, workerAvailable }: BookOrbitReadaloudCapability): string =>
  REASONS[reason || (workerAvailable ? '' : 'worker_unavailable')] ??
  "BookOrbit can't align this book right now."

export const orbitFailureText = (failure: unknown): string =>
  (isRecord(failure) && (textOrNull(failure.error) || textOrNull(failure.message))) ||
  'Try again in a moment.'

/** Returns what the book's readaloud row shows of a job, or null for nothing. */
export function orbitCreationView(job: BookOrbitReadaloudJob | null, server: string): CreationView | null {
  if (!job) return null
  const view = (
    subtitle: string,
    menu: CreationMenuKey[],
    action: CreationView['action'] = null,
  ): CreationView => ({
    subtitle,
    menu: job.canManage ? menu : [],
    action: job.canManage ? action : null,
    progress: null,
  })
  switch (job.status) {
    case 'queued': {
      if (job.pausedAt) return view(`Paused on ${server}`, ['resume', 'cancel'])
      const place = (job.queuePosition ?? 0) > 1 ? `number ${job.queuePosition}` : 'next'
      return view(`Waiting on ${server}, ${place} in line`, ['pause', 'cancel'])
    }
    case 'processing': {
      const progress = Math.round(job.progress)
      return {
        ...view(
          `${orbitStageLabel(job.stage)} on ${server}, ${progress}%`,
          job.cancellable ? ['cancel'] : [],
        ),
        progress,
      }
    }
    case 'awaiting_review':
      return view(`Aligned on ${server}. Check the chapters, then add it`, ['cancel'], 'review')
    case 'failed':
      return view(
        orbitErrorText(job.errorCode),
        [],
        Date.parse(job.retryableUntil ?? '') > Date.now() ? 'retry' : null,
      )
    default:
      return null
  }
}

/** Returns an id that distinguishes a server's job from those of this device. */
export const orbitRowJobId = (serverUuid: string, job: { id: string }): string =>
  `bookorbit:${serverUuid}:${job.id}`
export const isOrbitRowJobId = (text: string): boolean => /^bookorbit:[^:]+:./.test(text)
