import { useMemo } from 'react'
import {
  setQuickActions,
  useQuickActionRouting,
  writeContinueSnapshot,
} from '#app/core/native/absent-features.ts'
import { useListRecentlyEngagedBooksQuery } from '#app/features/library/index-endpoints.ts'
import {
  buildContinueSnapshot,
  type ContinueSnapshot,
  continueSnapshotSignature,
} from './continue-snapshot.ts'
import { buildContinueQuickActions } from './quick-actions.ts'
import { usePublishOnChange } from './use-publish-on-change.ts'
import { useLibrarySnapshot, useWidgets } from './use-widgets.ts'

/** Used while data is loading. Always the same array, so that nothing is computed again. */
const none: never[] = []

function useQuickActions(snapshot: ContinueSnapshot): void {
  const actions = useMemo(() => buildContinueQuickActions(snapshot), [snapshot])
  usePublishOnChange(
    actions.map(({ subtitle = '', href }) => `${subtitle}:${href}`).join('|'),
    () => setQuickActions(actions.map(({ href, ...action }) => ({ ...action, params: { href } }))),
    'Failed to set quick actions',
  )
}

/** Updates everything that shows the library outside of the app. Returns the books that can be resumed. */
export function useContinueSnapshot(): ContinueSnapshot {
  const { data: progressBooks = none } = useListRecentlyEngagedBooksQuery()
  const snapshot = useMemo(() => buildContinueSnapshot(progressBooks), [progressBooks])
  usePublishOnChange(
    continueSnapshotSignature(snapshot),
    () => writeContinueSnapshot(JSON.stringify(snapshot)),
    'Failed to write continue snapshot',
  )
  useLibrarySnapshot()
  useWidgets(progressBooks)
  useQuickActions(snapshot)
  useQuickActionRouting()
  return snapshot
}
