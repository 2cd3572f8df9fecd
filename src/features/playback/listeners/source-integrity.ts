import { isAnyOf } from '@reduxjs/toolkit'
import { sumBy } from 'es-toolkit/math'
import { logger } from '#app/core/logging/logger.ts'
import { getPlaybackSnapshot } from '#app/core/native/native-player.ts'
import { reportableError, reportWarning } from '#app/core/reporting/reportable-error.ts'
import { getPreferences } from '#app/database/preferences.ts'
import { incompleteAudioNotice, integrityCheckable } from '#app/features/downloads/audio-integrity.ts'
import { playbackIssueRaised, playerQueued } from '#app/features/playback/playback-slice.ts'
import { indexOfTrack } from '#app/features/playback/track-records.ts'
import { trackKeyOf } from '#app/features/transcripts/chunks.ts'
import type { PlayerTrack } from '#app/lib/publication/player-track.ts'
import { appState } from '#app/platform/app-state.ts'
import { linkedReadalongNative } from '#app/platform/speech/recognition.ts'
import { audioFiles } from '#app/platform/storage/audio-files.ts'
import { playerTrackChanged } from '#app/store/actions.ts'
import { onAction } from '#app/store/listening.ts'

const settleMs = 4000

/** Only the speech module can measure a stream; without it just downloaded files are checked. */
async function measure(track: PlayerTrack, streamed: boolean) {
  if (!streamed) return audioFiles.audioFileLength(track.uri)
  const { network } = await getPreferences()
  const stream = {
    cookieServerUuid: track.streamAuth?.serverUuid ?? null,
    allowsCellular: network.cellularStreaming === 'allow',
  }
  return linkedReadalongNative?.streamFileLength({ audioPath: track.uri, stream })
}

/** Tells the listener where the audio will stop when a track's file is shorter than its container declares. */
export function startSourceIntegrityListeners(): void {
  /** The notice of each file measured in this run; null for a whole one, which isn't measured again. */
  const results = new Map<string, string | null>()

  onAction(isAnyOf(playerQueued, playerTrackChanged), async (_, listener) => {
    listener.cancelActiveListeners()
    await listener.delay(settleMs)
    if (appState() !== 'active') return
    const { currentTrack: track, tracks } = await listener.pause(getPlaybackSnapshot())
    const file = track && integrityCheckable(track.uri)
    if (!track || !file) return

    const raise = (message: string | undefined) => {
      if (message && !listener.getState().playback.playbackIssue)
        listener.dispatch(
          playbackIssueRaised({
            bookUuid: track.bookUuid,
            message,
            cause: 'source-incomplete',
            serverUuid: null,
          }),
        )
    }
    const key = `${track.bookUuid}:${trackKeyOf(track.uri)}`
    if (results.get(key) === null) return

    const length = await listener.pause(measure(track, file.streamed).catch(() => null))
    if (!length) return
    const startInBook = sumBy(tracks.slice(0, indexOfTrack(tracks, track)), ({ duration }) => duration)
    const notice = incompleteAudioNotice(length, { startInBook, duration: track.duration })
    const isKnown = results.get(key) === notice?.message
    results.set(key, notice?.message ?? null)
    raise(notice?.message)
    if (!notice || isKnown) return

    const source = file.streamed ? 'streamed' : 'downloaded'
    logger.warn(
      `[source-integrity] audio file ends early (${notice.percent}% of its declared length, ${source})`,
    )
    reportWarning(
      reportableError(
        'SourceAudioIncomplete',
        `audio file ends at ${notice.percent}% of its declared length`,
        {
          tags: { 'audio.source': source, 'audio.file_type': file.ext },
          extra: { size: length.size, declared: length.declared, endsAtSeconds: Math.round(notice.endsAt) },
          fingerprint: ['SourceAudioIncomplete', file.ext],
        },
      ),
    )
  })
}
