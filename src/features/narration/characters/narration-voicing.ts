import { logger } from '#app/core/logging/logger.ts'
import { localModelAvailability } from '#app/features/language-models/local-model.ts'
import { getTextSample } from '#app/features/narration/source.ts'
import type { NarrationPreferences } from '#app/features/narration/speak/voice-choice.ts'
import { voicesForText } from '#app/lib/speech/narration-plan.ts'
import { isRecordable, ttsListVoices } from '#app/platform/speech/synthesis.ts'
import { analysisRun, startAnalysis } from './analysis-run.ts'
import { liveSpeakerLookup, loadAnalysis } from './analysis-store.ts'
import { characterVoicePrefs, resolveCharacterVoiceRoles } from './roles.ts'
import type { NarrationVoicing } from './voicing.ts'

/**
 * Returns the voices of a narration, determined once at its start. Null means that the narrator reads everything.
 * `isRecorded` leaves out the voices that can only read aloud.
 */
export async function narrationVoicing({
  bookUuid,
  engine,
  narratorId: chosenId,
  prefs: { characterVoices },
  language,
  isRecorded = false,
}: {
  bookUuid: string
  engine: string
  narratorId: string | null
  prefs: NarrationPreferences
  language: string | undefined
  isRecorded?: boolean
}): Promise<NarrationVoicing | null> {
  const prefs = characterVoicePrefs(characterVoices)
  if (!prefs.enabled) return null
  try {
    const [listed, text] = await Promise.all([ttsListVoices(engine), getTextSample(bookUuid)])
    const voices = voicesForText(text, language, listed).filter((voice) => !isRecorded || isRecordable(voice))
    // If the chosen voice can't read the book, the first suitable one narrates, and must not get the dialogue too
    const narrator =
      voices.find(({ id }) => id === chosenId) ?? voices.find(({ downloaded }) => downloaded !== false)
    const roles = resolveCharacterVoiceRoles({ prefs, engine, narratorId: narrator?.id ?? null, voices })
    if (!roles) return null
    await loadAnalysis(bookUuid)
    // This is quick when no chapter is new or changed
    if (prefs.analyzeAutomatically && !analysisRun(bookUuid) && (await localModelAvailability()).available)
      void startAnalysis(bookUuid)
    // The user may have picked a character's voice before the book's language was corrected
    const canUse = (id: string) => voices.some((voice) => voice.id === id)
    return { roles, speakers: liveSpeakerLookup(bookUuid, engine, canUse) }
  } catch (error) {
    logger.warn(`[voices] reading in one voice: ${String(error)}`)
    return null
  }
}
