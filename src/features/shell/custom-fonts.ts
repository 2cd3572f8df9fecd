import type { GlobalPreferences } from '#app/core/default-preferences.ts'
import { logger } from '#app/core/logger.ts'
import { updatePreference } from '#app/database/preferences.ts'
import { dataDirectory } from '#app/platform/folders.ts'
import { registerFont } from '#app/platform/fonts.ts'

export const getCustomFontUrl = (filename: string): string => `${dataDirectory}fonts/${filename}`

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
  await updatePreference('customFonts', kept)
  const lost = customFonts.some((font) => font.name === typography.fontFamily && !kept.includes(font))
  if (lost) await updatePreference('typography', { ...typography, fontFamily: 'Literata' })
}
