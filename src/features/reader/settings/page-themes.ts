import type { ColorTheme } from '#app/core/preferences/default-preferences.ts'

const PAGE_THEMES: readonly ColorTheme[] = [
  { name: 'White', foreground: '#1c1c1e', background: '#ffffff', isDark: false },
  { name: 'Sepia', foreground: '#4b3a28', background: '#f4ecd8', isDark: false },
  { name: 'Dark', foreground: '#dee2e6', background: '#212529', isDark: true },
  { name: 'Black', foreground: '#f1f3f5', background: '#000000', isDark: true },
]
const FIXED_ORDER = { light: ['White', 'Black', 'Sepia'], dark: ['Dark', 'Black', 'Sepia', 'White'] }
/** The app's default themes, each with the page theme that looks like it. */
const TILE_NAMES = new Map([
  ['Day', 'White'],
  ['Crisp White', 'White'],
  ['Night', 'Dark'],
  ['True Black', 'Black'],
])

type Themes = readonly ColorTheme[] | undefined
type PageThemeNames = { pageLightTheme?: string | null; pageDarkTheme?: string | null }

export const pageThemeField = (dark: boolean) => (dark ? 'pageDarkTheme' : 'pageLightTheme')
export const pageThemeTileName = (name: string): string => TILE_NAMES.get(name) ?? name

/** A theme of the user's takes the place of the built-in one of its name. */
const fixedChoices = (own: readonly ColorTheme[], dark: boolean) =>
  FIXED_ORDER[dark ? 'dark' : 'light'].flatMap(
    (name) => [...own, ...PAGE_THEMES].find((theme) => theme.name === name) ?? [],
  )

export function pageThemeChoices(colorThemes: Themes = [], dark: boolean): ColorTheme[] {
  const fixed = fixedChoices(colorThemes, dark)
  const isExtra = ({ name, isDark }: ColorTheme) =>
    isDark === dark && !TILE_NAMES.has(name) && !fixed.some((theme) => theme.name === name)
  return [...fixed, ...colorThemes.filter(isExtra)]
}

/** Undefined when the page follows the app's colours. */
export function resolveVoduroPageTheme(
  colorThemes: Themes,
  reader: PageThemeNames | undefined,
  dark: boolean,
): ColorTheme | undefined {
  const wanted = reader?.[pageThemeField(dark)]
  if (!wanted || !colorThemes) return undefined
  return [...fixedChoices(colorThemes, dark), ...colorThemes.filter(({ isDark }) => isDark === dark)].find(
    ({ name }) => name === wanted,
  )
}
