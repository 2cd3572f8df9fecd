import type { ColorTheme } from '#app/core/preferences/default-preferences.ts'
import { useSettings } from '#app/features/settings/use-settings.ts'
import { useRewriteBookPageThemesMutation } from '#app/store/preference-endpoints.ts'
import { releaseThemeReferences, retargetThemeReferences, themeSlot } from './theme-references.ts'

/** Returns functions that change the list of themes. Call them only once the preferences have loaded. */
export function useThemeActions() {
  const { latest, update } = useSettings()
  const [rewriteBookPageThemes] = useRewriteBookPageThemesMutation()

  function write(
    themes: ColorTheme[],
    { lightTheme, darkTheme, voduro }: ReturnType<typeof releaseThemeReferences>,
  ) {
    void update({ name: 'colorThemes', value: themes })
    if (lightTheme !== undefined) void update({ name: 'lightTheme', value: lightTheme })
    if (darkTheme !== undefined) void update({ name: 'darkTheme', value: darkTheme })
    if (voduro) void update({ name: 'voduro', value: voduro })
  }
  const selectTheme = (theme: ColorTheme) => void update({ name: themeSlot(theme), value: theme.name })

  return {
    selectTheme,
    createTheme: async (theme: ColorTheme) => {
      const { error } = await update({ name: 'colorThemes', value: [...latest().colorThemes, theme] })
      if (!error) selectTheme(theme)
    },
    saveTheme: (before: ColorTheme, edited: ColorTheme) => {
      const preferences = latest()
      const themes = preferences.colorThemes.map((theme) => (theme.name === before.name ? edited : theme))
      write(themes, retargetThemeReferences(preferences, themes, before, edited))
      if (edited.name !== before.name) void rewriteBookPageThemes({ from: before.name, to: edited.name })
    },
    deleteTheme: (deleted: ColorTheme) => {
      const preferences = latest()
      const themes = preferences.colorThemes.filter(({ name }) => name !== deleted.name)
      write(themes, releaseThemeReferences(preferences, themes, deleted))
      void rewriteBookPageThemes({ from: deleted.name, to: null })
    },
  }
}
