import { useMemo } from 'react'
import { useCSSVariable, useUniwind } from 'uniwind'

const names = ['--color-foreground', '--color-background', '--color-muted-foreground']

/**
 * Returns the current colours, for components that can't use classes. The object stays the same until a colour changes.
 */
export function useColorTheme() {
  const [foreground, background, mutedForeground] = useCSSVariable(names) as [string, string, string]
  const dark = useUniwind().theme === 'dark'
  return useMemo(
    () => ({ foreground, background, mutedForeground, dark }),
    [foreground, background, mutedForeground, dark],
  )
}
