/*
 * Features of phones that this device lacks, such as home-screen widgets. Callers needn't check the platform: these
 * functions do nothing.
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
export const forceDonatePlayback = async (..._given: unknown[]): Promise<string> => 'skipped: not iOS'

/** The menu of the app's icon. */
export const setQuickActions = nothing
/** Opens what was chosen in that menu. */
export const useQuickActionRouting = (): void => {}

export const isCarPlayActive = (): boolean => false
export const setCarPlayNarration = nothing
export const reloadCarPlayLibrary = nothing

/** `AudioPoster` draws the cover of a generated narration, so no image file is needed. */
export const ttsRenderPoster: (coverUri: string, targetUri: string, tint: string) => Promise<void> = nothing
export const ttsBeginBackgroundTask: () => Promise<void> = nothing
export const ttsEndBackgroundTask: () => Promise<void> = nothing
