import { useSegments } from 'expo-router'
import type { ReactNode } from 'react'
import { resolveTabFromSegments } from '#app/core/preferences/tab-model.ts'
import { SegmentsTabContext } from '#app/ui/tabs/current-tab.tsx'

/** Components outside the tabs belong to the tab in the address. */
export function SegmentsTabProvider({ children }: { children: ReactNode }) {
  const segments: string[] = useSegments()
  return <SegmentsTabContext value={resolveTabFromSegments(segments)}>{children}</SegmentsTabContext>
}
