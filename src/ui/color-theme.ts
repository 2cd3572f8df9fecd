import { useMemo } from 'react'
import { useCSSVariable, useUniwind } from 'uniwind'

const names = ['--color-foreground', '--color-background', '--color-muted-foreground']

/** The colours that are shown now, for what can't take them by a class. The same record until one of them changes. */
export function useColorTheme() {
  const [foreground, background, mutedForeground] = useCSSVariable(names) as [string, string, string]
  const dark = useUniwind().theme === 'dark'
  return useMemo(
    () => ({ foreground, background, mutedForeground, dark }),
    [foreground, background, mutedForeground, dark],
  )
}
