// Writes src/colors.css: the colours of a new library, with which the page begins. Whoever needs them imports this file.
import { writeFileSync } from 'node:fs'
import { defaultPreferences } from '../src/core/preferences/default-preferences.ts'
import { resolveAccentHex, schemeFromTheme } from '../src/lib/theme/color-scheme.ts'
import { colorVariables } from '../src/lib/theme/legible-text.ts'

const { colorThemes, lightTheme, darkTheme } = defaultPreferences
// The value in every new library
const accent = resolveAccentHex('indigo')

function variant(mode: 'light' | 'dark', themeName: string): string {
  const theme = colorThemes.find(({ name }) => name === themeName)!
  const colors = colorVariables(schemeFromTheme({ ...theme, accent, dark: theme.isDark }))
  const lines = Object.entries(colors).map(([variable, color]) => `${variable}: ${color.toLowerCase()};`)
  return `@variant ${mode} {\n${lines.join('\n')}\n}\n`
}
writeFileSync(
  'src/colors.css',
  `@layer theme {\n:root {\n${variant('light', lightTheme)}${variant('dark', darkTheme)}}\n}\n`,
)
