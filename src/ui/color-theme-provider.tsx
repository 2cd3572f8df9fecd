import { type ReactNode, useMemo } from 'react'
import { useCSSVariable, useUniwind } from 'uniwind'
import { type ColorTheme, ColorThemeContext } from './color-theme.ts'

const names = ['foreground', 'background', 'mutedForeground', 'primary', 'card', 'popover', 'border'] as const
const variables = names.map((name) => `--color-${name === 'mutedForeground' ? 'muted-foreground' : name}`)

/**
 * Reads the colours once for all components: each read makes the browser calculate styles, and a grid of books needs
 * hundreds.
 */
export function ColorThemeProvider({ children }: { children: ReactNode }) {
  const colors = useCSSVariable(variables) as string[]
  const dark = useUniwind().theme === 'dark'
  const theme = useMemo(
    () => ({ ...Object.fromEntries(names.map((name, at) => [name, colors[at]])), dark }) as ColorTheme,
    [colors, dark],
  )
  return <ColorThemeContext value={theme}>{children}</ColorThemeContext>
}
