import type { ColorTheme, GlobalPreferences } from '#app/core/preferences/default-preferences.ts'

/* Preferences refer to a theme by its name. These functions update them when a theme is renamed or deleted. */

type References = Pick<GlobalPreferences, 'lightTheme' | 'darkTheme' | 'voduro'>

const KINDS = [
  { isDark: false, slot: 'lightTheme', pageKey: 'pageLightTheme' },
  { isDark: true, slot: 'darkTheme', pageKey: 'pageDarkTheme' },
] as const

export const themeSlot = ({ isDark }: ColorTheme) => (isDark ? 'darkTheme' : 'lightTheme')
export const isThemeSelected = (theme: ColorTheme, preferences: References) =>
  preferences[themeSlot(theme)] === theme.name

/** `successor` is the theme as edited, or undefined when it was deleted. */
function moveReferences(
  preferences: References,
  themes: readonly ColorTheme[],
  oldName: string,
  successor?: ColorTheme,
): Partial<References> {
  const slots: Partial<References> = {}
  const pageKeys: Partial<References['voduro']> = {}
  for (const { isDark, slot, pageKey } of KINDS) {
    const keptName = successor?.isDark === isDark ? successor.name : null
    const slotName = keptName ?? (themes.find((theme) => theme.isDark === isDark) ?? successor)?.name
    if (preferences[slot] === oldName && slotName !== undefined) slots[slot] = slotName
    if (preferences.voduro[pageKey] === oldName) pageKeys[pageKey] = keptName
  }
  return Object.keys(pageKeys).length ? { ...slots, voduro: { ...preferences.voduro, ...pageKeys } } : slots
}

/** Returns the preferences that named the theme, with their values after the edit. `themes` is the edited list. */
export const retargetThemeReferences = (
  preferences: References,
  themes: readonly ColorTheme[],
  before: ColorTheme,
  edited: ColorTheme,
) => moveReferences(preferences, themes, before.name, edited)

/** Does the same for a deletion. `themes` is the list without the theme. */
export const releaseThemeReferences = (
  preferences: References,
  themes: readonly ColorTheme[],
  deleted: ColorTheme,
) => moveReferences(preferences, themes, deleted.name)

/** Returns the question before a deletion. For a theme in use, it also names the replacement. */
export function themeDeleteMessage(
  preferences: References,
  themes: readonly ColorTheme[],
  theme: ColorTheme,
): string {
  const removal = `"${theme.name}" will be removed from your custom themes.`
  if (!isThemeSelected(theme, preferences)) return removal
  const others = themes.filter((other) => other !== theme)
  const successor = releaseThemeReferences(preferences, others, theme)[themeSlot(theme)]
  const kind = theme.isDark ? 'dark' : 'light'
  return successor === undefined
    ? `${removal} It is in use, and you have no other ${kind} theme.`
    : `${removal} It is in use, so "${successor}" becomes your ${kind} theme.`
}

export function isThemeNameAvailable(
  themes: readonly ColorTheme[],
  candidate: string,
  originalName: string,
): boolean {
  const name = candidate.trim()
  return name !== '' && (name === originalName || !themes.some((theme) => theme.name === name))
}
