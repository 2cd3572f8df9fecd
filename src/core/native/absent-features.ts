import type { TtsDownloadProgress, TtsModelPackage } from '#app/platform/speech/voices.ts'

/*
 * What other devices have and this one lacks: home-screen widgets, a car display, neural
 * voices. Callers need no questions about the platform: nothing happens, and answers say that nothing is there.
 */

const nothing = async (..._given: unknown[]): Promise<void> => {}
const none = async (..._given: unknown[]): Promise<never[]> => []

/** Ask this before reading the library to write a widget's snapshot. */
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

// Neural voices need downloaded models, and no engine for them is included
export const ttsNeuralRuntimeLinked = (): boolean => false
export const ttsEnsureModel = async (_engine: string, _voiceId: string): Promise<boolean> => false
export const ttsModelPackageStatus: () => Promise<TtsModelPackage[]> = none
export const ttsDownloadModelPackage: (key: string) => Promise<void> = nothing
export const ttsDeleteModelPackage: (key: string) => Promise<void> = nothing
export const onTtsModelDownloadProgress = (
  _listener: (event: TtsDownloadProgress & { key: string }) => void,
) => ({
  remove: (): void => {},
})
/** `AudioPoster` draws the cover of a generated narration, so no image file is needed. */
export const ttsRenderPoster: (coverUri: string, targetUri: string, tint: string) => Promise<void> = nothing
export const ttsBeginBackgroundTask: () => Promise<void> = nothing
export const ttsEndBackgroundTask: () => Promise<void> = nothing
