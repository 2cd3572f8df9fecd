import { logger } from '#app/core/logging/logger.ts'
import type { GlobalPreferences } from '#app/core/preferences/default-preferences.ts'
import { getCustomFontUrl } from '#app/features/reader/settings/custom-fonts.ts'
import { registerFont } from '#app/platform/display/fonts.ts'
import { preferenceEndpoints, type PreferenceChange } from '#app/store/preference-endpoints.ts'
import { store } from './store.ts'

/** Through the store, so that screens stop using a font that is gone. */
const update = (change: PreferenceChange) =>
  store.dispatch(preferenceEndpoints.endpoints.updateGlobalPreference.initiate(change)).unwrap()

/** Makes the reader's own fonts known. One that can't be loaded is forgotten, and text set in it goes back to Literata. */
export async function loadCustomFonts({
  customFonts,
  typography,
}: Pick<GlobalPreferences, 'customFonts' | 'typography'>): Promise<void> {
  let kept = customFonts
  for (const { name, filename } of customFonts)
    try {
      await registerFont(name, getCustomFontUrl(filename))
    } catch (error) {
      logger.error(`Failed to load custom font: ${name}@${filename}`, error)
      kept = kept.filter((font) => font.filename !== filename)
    }
  if (kept.length === customFonts.length) return
  await update({ name: 'customFonts', value: kept })
  const isSetIn = (font: { name: string }) => font.name === typography.fontFamily
  if (customFonts.some(isSetIn) && !kept.some(isSetIn))
    await update({ name: 'typography', value: { ...typography, fontFamily: 'Literata' } })
}
