import { useMemo } from 'react'
import { metricsFor } from '#app/ui/covers/shelf-metrics.ts'
import { useContentAreaWidth } from '#app/ui/layout/layout.tsx'
import { useFontScale } from '#app/ui/text/text-scaling.ts'
import { bookGridGeometry, type BookGridGeometry } from './metrics.ts'

export function useBookGridGeometry(): BookGridGeometry {
  const width = useContentAreaWidth()
  const fontScale = useFontScale()
  return useMemo(() => bookGridGeometry(width, fontScale), [width, fontScale])
}

export function useHomeShelfMetrics() {
  const fontScale = useFontScale()
  return useMemo(() => metricsFor(fontScale), [fontScale])
}
