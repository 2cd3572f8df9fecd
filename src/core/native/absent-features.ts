/*
 * What other devices have and this one lacks: home-screen widgets, a car display, narration
 * by the system. Callers need no questions about the platform: nothing happens, and answers say that nothing is there.
 */

const nothing = async (..._given: unknown[]): Promise<void> => {}
const none = async (..._given: unknown[]): Promise<never[]> => []

/** For whoever would have much to read before there is something to write. */
export const hasHomeScreenWidgets = (): boolean => false
export const writeContinueSnapshot = nothing
export const writeLibrarySnapshot = nothing
export const writeWidgetSnapshot = nothing
export const stageWidgetCovers = nothing
export const takeWidgetDiagnostics = none
export const takeMetricKitPayloads = none
export const forceDonatePlayback = async (..._given: unknown[]): Promise<string> => 'skipped: not iOS'

/** The menu of the app's icon. */
export const setQuickActions = nothing
/** Leads to what was chosen there. */
export const useQuickActionRouting = (): void => {}

export const isCarPlayActive = (): boolean => false
export const setCarPlayNarration = nothing
export const reloadCarPlayLibrary = nothing

export const ttsListVoices = none
export const ttsModelStatus = none
export const ttsModelPackageStatus = none
export const ttsEnsureModel = async (..._given: unknown[]): Promise<boolean> => false
export const ttsNeuralRuntimeLinked = (): boolean => false
export const ttsSynthesizeChapter = async (..._given: unknown[]): Promise<never> => {
  throw new Error('TTS narration is only supported on iOS')
}
export const ttsDownloadModel = nothing
export const ttsDeleteModel = nothing
export const ttsDownloadModelPackage = nothing
export const ttsDeleteModelPackage = nothing
export const ttsRenderPoster = nothing
export const ttsBeginBackgroundTask = nothing
export const ttsEndBackgroundTask = nothing
export const ttsBeginBackgroundAudioSession = nothing
export const ttsEndBackgroundAudioSession = nothing
