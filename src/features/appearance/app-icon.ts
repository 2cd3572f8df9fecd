import { getAlternateAppIcon, setAlternateAppIcon } from '#app/core/native/absent-features.ts'
import { resolveAppIconName } from '#app/core/preferences/app-icons.ts'
import { logger } from '#app/core/logging/logger.ts'
import { getPreferences } from '#app/database/preferences.ts'

/** Gives the app the icon that the reader chose, here or on another device. Never fails: nothing may hang on an icon. */
export async function applyAppIconFromPreferences(): Promise<void> {
  try {
    const { appIconSelection: chosen } = await getPreferences()
    const name = chosen && resolveAppIconName(chosen.mark, chosen.colorway, chosen.pin)
    if ((await getAlternateAppIcon()) !== name) await setAlternateAppIcon(name)
  } catch (error) {
    logger.warn('[app-icon] the chosen icon could not be set', error)
  }
}
/** A restored or synced choice may not have reached the icon yet. */
export const reconcileAppIconOnLaunch = applyAppIconFromPreferences
