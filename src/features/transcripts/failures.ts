import { reportableError } from '#app/core/reporting/reportable-error.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { redactErrorText } from '#app/lib/errors/redaction.ts'
import { recordOf } from '#app/lib/json/loose-json.ts'
import type { RecognitionCode } from '#app/platform/speech/recognition.ts'

export const NOT_AVAILABLE = 'not available here'
export const NO_RECOGNITION = 'no on-device speech recognition'
export const NOT_PLAYING = 'not playing'
export const STREAM_PAUSED = 'stream paused'
export const STREAM_NOT_FETCHABLE = 'stream cannot be fetched'
export const CELLULAR = 'cellular'
export const STREAM_TRUNCATED_REASON = 'LR_STREAM_TRUNCATED: the stream ends before this stretch.'

/** Trying again at once can't help after these. */
const FINAL_STOPS = {
  [NOT_AVAILABLE]: "This device can't transcribe audiobooks.",
  [NO_RECOGNITION]: "This device can't transcribe audiobooks.",
  [STREAM_PAUSED]: 'Play the audiobook to transcribe it as it streams.',
  [NOT_PLAYING]: 'Play the audiobook to transcribe it.',
  [STREAM_NOT_FETCHABLE]: "This audiobook can't be transcribed as it streams. Download it to transcribe it.",
  [CELLULAR]:
    'A streamed audiobook is transcribed on Wi-Fi. Connect to Wi-Fi, allow streaming on cellular in Settings, Sync & Notifications, Sync & Network, or download the audiobook.',
}
const FAILURES: Record<RecognitionCode, string> = {
  LR_AUDIO_MISSING: 'Download the audiobook again to transcribe it.',
  LR_AUDIO_EMPTY: 'Download the audiobook again to transcribe it.',
  LR_AUDIO_TRUNCATED:
    "This audiobook's audio file is incomplete. Replace it on the server, then download it again.",
  LR_AUDIO_SILENT: "This audiobook's audio can't be transcribed.",
  LR_AUDIO_LANGUAGE: "The speech model doesn't know this audiobook's language.",
  LR_STREAM_TRUNCATED:
    "This audiobook's audio file on the server is incomplete, so it can't be transcribed past where it stops. Replace it on the server.",
  LR_STREAM_GONE:
    "The server no longer has this audiobook's audio file. Check that it is still on the server, then try again.",
  LR_STREAM_HTTP: "Couldn't get the audio to transcribe.",
  LR_STREAM_NETWORK: "Couldn't get the audio to transcribe.",
  LR_STREAM_UNFETCHABLE: "Couldn't get the audio to transcribe.",
  LR_MODEL_STOPPED: 'Transcription needs the speech model, a download of 160 MB.',
  LR_MODEL_SPACE: 'There is not enough free space for the speech model, which takes 160 MB.',
  LR_MODEL_MEMORY:
    'There is not enough free memory to recognize speech. Close other programs, then try again.',
  LR_MODEL_DAMAGED: 'The speech model is damaged. Try again to download it anew.',
  LR_MODEL_NETWORK: "Couldn't download the speech model. Check your connection.",
}
const MESSAGES: Partial<Record<string, string>> = { ...FINAL_STOPS, ...FAILURES }

/** The reason is one of the above, or begins with the code of an error. */
export const transcriptStopCopy = (reason: string | null): { message: string; canRetry: boolean } => ({
  message: MESSAGES[reason?.split(':')[0] ?? ''] ?? 'Transcription failed.',
  canRetry: !(reason && reason in FINAL_STOPS),
})

/** Returns the code of an error of the speech recognition, or "failed". */
export const transcriptFailureCode = (error: unknown): RecognitionCode | 'failed' => {
  const { code } = recordOf(error)
  return typeof code === 'string' && code in FAILURES ? (code as RecognitionCode) : 'failed'
}
export const isModelFailure = (code: string): boolean => code.startsWith('LR_MODEL_')

export const scrubTranscriptError = (error: unknown): string =>
  redactErrorText(syncErrorMessage(error)).slice(0, 400)
export const fileTypeOfTrack = (trackKey = ''): string => /\.([^./]*)$/.exec(trackKey)?.[1] ?? ''

/** Returns the crash report of a transcription that gave up. */
export function transcriptFailureError(
  error: unknown,
  {
    earlier,
    ...context
  }: {
    streamed: boolean
    fileType: string
    job: 'whole-book' | 'live'
    earlier?: string[]
    [detail: string]: unknown
  },
) {
  const source = context.streamed ? 'streamed' : 'downloaded'
  return reportableError(
    'TranscriptionStopped',
    `${source} ${context.fileType || 'audio'}: ${scrubTranscriptError(error)}`,
    {
      tags: {
        'transcript.cause': transcriptFailureCode(error),
        'transcript.source': source,
        'transcript.job': context.job,
        ...(context.fileType && { 'transcript.file_type': context.fileType }),
      },
      extra: { transcript: { ...context, ...(!!earlier?.length && { earlierErrors: earlier }) } },
    },
  )
}
