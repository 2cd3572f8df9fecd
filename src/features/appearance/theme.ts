import type { GlobalPreferences } from '#app/core/preferences/default-preferences.ts'
import { getPreferences } from '#app/database/preferences.ts'
import {
  type ColorScheme,
  isDarkPage,
  MATERIAL_ROLES,
  resolveAccentHex,
  schemeFromTheme,
  themeForDarkMode,
} from '#app/lib/theme/color-scheme.ts'
import { colorVariables } from '#app/lib/theme/legible-text.ts'
import { onAppState } from '#app/platform/app-state.ts'
import { dynamicColors } from '#app/platform/display/dynamic-colors.ts'
import type { pageColors } from '#app/platform/display/page-colors.ts'
import { migrationsComplete } from '#app/store/actions.ts'
import { onAction } from '#app/store/listening.ts'
import { preferenceEndpoints } from '#app/store/preference-endpoints.ts'
import type { RootState } from '#app/store/types.ts'

/* Applies the colours that the user chose to all screens. */

let page: typeof pageColors | undefined
/** Called by the page, because only a page has style variables. */
export const setPageColors = (colors: typeof pageColors): void => {
  page = colors
}

export const isDynamicColorAvailable = (): boolean => dynamicColors !== undefined

/** Returns a scheme of the system's own colours, or null when any is missing. */
function readDynamicScheme(mode: 'light' | 'dark'): ColorScheme | null {
  if (!dynamicColors) return null
  try {
    const colors = MATERIAL_ROLES.map((role) => [role, dynamicColors!.colorOf(role, mode)] as const)
    if (colors.some(([, color]) => typeof color !== 'string' || !/^#[0-9a-f]{6}$/i.test(color))) return null
    return Object.fromEntries(colors) as ColorScheme
  } catch {
    return null
  }
}

function schemeFor(mode: 'light' | 'dark', preferences: GlobalPreferences): ColorScheme | undefined {
  const { accentColor, colorThemes, darkTheme, dynamicColor, lightTheme } = preferences
  const dynamic = dynamicColor ? readDynamicScheme(mode) : null
  if (dynamic) return dynamic
  const name = mode === 'dark' ? darkTheme : lightTheme
  const theme = colorThemes.find((each) => each.name === name)
  // A dark theme stays dark, whichever appearance it was chosen for
  return theme && schemeFromTheme({ ...theme, accent: resolveAccentHex(accentColor), dark: theme.isDark })
}

/** Sets the colours of both appearances. */
function applyAndroidTheme(preferences: GlobalPreferences): void {
  // The visible appearance comes last, so that screens render once its colours are set
  for (const mode of page?.shown() === 'dark' ? (['light', 'dark'] as const) : (['dark', 'light'] as const)) {
    const scheme = schemeFor(mode, preferences)
    if (scheme)
      page?.fill(mode, {
        ...colorVariables(scheme),
        // For what the browser draws, such as the clock of a time field
        'color-scheme': isDarkPage(scheme.surface, scheme.onSurface) ? 'dark' : 'light',
      })
  }
}

export async function applyThemeFromPreferences(): Promise<void> {
  const preferences = await getPreferences()
  page?.show(themeForDarkMode(preferences.darkMode))
  applyAndroidTheme(preferences)
}

const { getGlobalPreferences, updateGlobalPreference } = preferenceEndpoints.endpoints
const shownPreferences = (state: RootState) => getGlobalPreferences.select()(state).data
const coloring = ['dynamicColor', 'accentColor', 'lightTheme', 'darkTheme'] as const

export function startAppearanceListeners(): void {
  onAction(migrationsComplete, applyThemeFromPreferences)

  // The user may have chosen another wallpaper while the app was in the background
  onAppState(async (state) => {
    if (state !== 'active' || !isDynamicColorAvailable()) return
    const preferences = await getPreferences().catch(() => null)
    if (preferences?.dynamicColor) applyAndroidTheme(preferences)
  })

  // A choice is visible at once, before it is stored
  onAction(updateGlobalPreference.matchPending, ({ meta }, store) => {
    const before = shownPreferences(store.getOriginalState())
    const after = shownPreferences(store.getState())
    if (!after) return
    if (before?.darkMode !== after.darkMode) page?.show(themeForDarkMode(after.darkMode))
    if (
      !before ||
      meta.arg.originalArgs.name === 'colorThemes' ||
      coloring.some((name) => before[name] !== after[name])
    )
      applyAndroidTheme(after)
  })
}
