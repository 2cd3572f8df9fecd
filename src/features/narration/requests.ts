import { logger } from '#app/core/logging/logger.ts'
import { ttsEnsureModel } from '#app/core/native/absent-features.ts'
import { getPreferences } from '#app/database/preferences.ts'
import { openListenSession } from '#app/features/navigation/open-media.ts'
import { getReadaloudByBookUuid } from '#app/features/readalouds/queries.ts'
import { showAlert } from '#app/platform/display/dialogs.ts'
import { ttsListVoices } from '#app/platform/speech/synthesis.ts'
import { ttsGenerationRequested, ttsStreamRequested } from '#app/store/actions.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { prepareNoticeToast } from '#app/store/undo-toast.ts'
import { getNarrationJob } from './jobs.ts'
import { getNarrationSource } from './source.ts'
import { pickSpeakVoice } from './speak/voice-choice.ts'

/** Null when no voice is usable; the user has then been told why. */
async function resolveNarrationVoice(): Promise<{ engine: string; voiceId: string } | null> {
  const { engine, voiceId: chosen } = pickSpeakVoice((await getPreferences()).ttsNarration, true)
  if (engine !== 'apple' && !(chosen && (await ttsEnsureModel(engine, chosen)))) {
    void showAlert(
      'Download the neural voice',
      'This neural voice isn’t downloaded yet. Open Settings → Narration to download it, or switch to Apple Voices.',
    )
    return null
  }
  const voiceId = chosen ?? (await ttsListVoices(engine))[0]?.id
  if (voiceId) return { engine, voiceId }
  void showAlert(
    'No voice available',
    'No narration voice is available on this device. Choose one in Settings → Narration.',
  )
  return null
}

export async function startNarrationGeneration(
  bookUuid: string,
  dispatch: AppDispatch,
): Promise<'started' | 'unavailable'> {
  const voice = await resolveNarrationVoice()
  if (!voice) return 'unavailable'
  dispatch(ttsGenerationRequested({ bookUuid, ...voice }))
  return 'started'
}

/** Plays the book's generated readaloud from a chapter; without one, narrates from there. */
export async function startReadaloudStream(
  bookUuid: string,
  seekToHref: string,
  dispatch: AppDispatch,
): Promise<void> {
  const readaloud = await getReadaloudByBookUuid(bookUuid)
  if (readaloud?.generated === 'true' && readaloud.status === 'ALIGNED')
    return openListenSession({ bookUuid, format: 'readaloud', autoPlay: true, seekToHref })
  const voice = await resolveNarrationVoice()
  if (!voice) return undefined
  dispatch(ttsStreamRequested({ bookUuid, startHref: seekToHref, ...voice }))
  dispatch(prepareNoticeToast('Generating audio. It plays once this chapter is ready.'))
}

export async function generateIfEligible(bookUuid: string, dispatch: AppDispatch): Promise<void> {
  const [source, readaloud, job] = await Promise.all([
    getNarrationSource(bookUuid),
    getReadaloudByBookUuid(bookUuid),
    getNarrationJob(bookUuid),
  ])
  if (source?.ebookDownloadStatus !== 'DOWNLOADED' || readaloud || job) return
  logger.info(`[narration][auto] queueing ${bookUuid}`)
  await startNarrationGeneration(bookUuid, dispatch)
}
