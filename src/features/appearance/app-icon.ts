import { logger } from '#app/core/logging/logger.ts'
import {
  colorwayFromIconName,
  markFromIconName,
  pinFromIconName,
  resolveAppIconName,
} from '#app/core/preferences/app-icons.ts'
import { getPreferences } from '#app/database/preferences.ts'
import { setPageIcon } from '#app/platform/display/page-icon.ts'
import { appIconPreview } from './app-icon-art.ts'

let alternateIcon: string | null = null
/** Returns null while the default icon is used. */
export const getAlternateAppIcon = (): string | null => alternateIcon

export const appIconChoiceOf = (name: string | null) => ({
  mark: markFromIconName(name),
  colorway: colorwayFromIconName(name),
  pin: pinFromIconName(name),
})

export async function setAlternateAppIcon(name: string | null): Promise<void> {
  const { mark, colorway, pin } = appIconChoiceOf(name)
  const pictures = appIconPreview(mark, colorway)
  const shown = pin === 'auto' ? pictures : { light: pictures[pin], dark: pictures[pin] }
  setPageIcon(name === null ? null : shown)
  alternateIcon = name
}

/** Applies the icon that the user chose, here or on another device. Never fails. */
export async function applyAppIconFromPreferences(): Promise<void> {
  try {
    const { appIconSelection: chosen } = await getPreferences()
    const name = chosen && resolveAppIconName(chosen.mark, chosen.colorway, chosen.pin)
    if (alternateIcon !== name) await setAlternateAppIcon(name)
  } catch (error) {
    logger.warn('[app-icon] the chosen icon could not be set', error)
  }
}
/** Called at launch, because a restored or synced choice may not have been applied yet. */
export const reconcileAppIconOnLaunch = applyAppIconFromPreferences
