import { logger } from '#app/core/logging/logger.ts'
import type { GlobalPreferences } from '#app/core/preferences/default-preferences.ts'
import { getCustomFontUrl } from '#app/features/reader/settings/custom-fonts.ts'
import { registerFont } from '#app/platform/display/fonts.ts'

/**
 * Makes the reader's own fonts known. One that can't be loaded stays in the settings: its file may be on another computer
 * only, or on a disk that is away. Until it can be loaded, Literata is shown instead.
 */
export async function loadCustomFonts({
  customFonts,
}: Pick<GlobalPreferences, 'customFonts'>): Promise<void> {
  for (const { name, filename } of customFonts)
    await registerFont(name, getCustomFontUrl(filename)).catch((error: unknown) =>
      logger.error(`Failed to load custom font: ${name}@${filename}`, error),
    )
}
