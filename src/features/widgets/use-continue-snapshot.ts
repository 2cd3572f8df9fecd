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

/** What hasn't been read yet. One and the same, so that nothing is built anew for it. */
const none: never[] = []

function useQuickActions(snapshot: ContinueSnapshot): void {
  const actions = useMemo(() => buildContinueQuickActions(snapshot), [snapshot])
  usePublishOnChange(
    actions.map(({ id, subtitle = '' }) => `${id}:${subtitle}`).join('|'),
    () => setQuickActions(actions.map(({ href, ...action }) => ({ ...action, params: { href } }))),
    'Failed to set quick actions',
  )
}

/** Keeps all that shows the library outside of the app up to date. Returns what there is to go on with. */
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
