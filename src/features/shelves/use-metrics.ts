import { useMemo } from 'react'
import { useWindowDimensions } from 'react-native'
import { metricsFor } from '#app/ui/covers/shelf-metrics.ts'
import { useContentAreaWidth } from '#app/ui/layout/layout.tsx'
import { bookGridGeometry, type BookGridGeometry, HOME_DENSITY } from './metrics.ts'

export const useFontScale = (): number => useWindowDimensions().fontScale

export function useBookGridGeometry(): BookGridGeometry {
  const width = useContentAreaWidth()
  const fontScale = useFontScale()
  return useMemo(() => bookGridGeometry(width, fontScale), [width, fontScale])
}

export function useHomeShelfMetrics() {
  const fontScale = useFontScale()
  return useMemo(() => metricsFor(HOME_DENSITY, fontScale), [fontScale])
}
