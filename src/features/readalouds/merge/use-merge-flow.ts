import { useRef, useState } from 'react'
import { useStore } from 'react-redux'
import type { BookRow } from '#app/database/books/book-query.ts'
import { getAudioBookUuid } from '#app/features/playback/selectors.ts'
import { useAppDispatch } from '#app/store/hooks.ts'
import type { RootState } from '#app/store/types.ts'
import { swapListMemberships } from './finalize.ts'
import { type MergeFlowState, runMerge } from './merge.ts'

const INITIAL: MergeFlowState = {
  stage: 'review',
  error: null,
  uploadStats: null,
  pollingAttempt: 0,
  report: null,
  stoppedPlayback: false,
  mergedBookUuid: null,
}

export function useMergeFlow({
  sourceBooks,
  targetServer,
}: {
  sourceBooks: readonly BookRow[]
  targetServer: { uuid: string } | undefined
}) {
  const dispatch = useAppDispatch()
  const store = useStore<RootState>()
  const [state, setState] = useState(INITIAL)
  const running = useRef<AbortController>(null)
  const publish = (change: Partial<MergeFlowState>) => setState((before) => ({ ...before, ...change }))

  async function start() {
    if (running.current) return
    if (!targetServer) return publish({ error: 'Choose a target server before merging.' })
    if (sourceBooks.length < 2) return publish({ error: 'Select at least two books to merge.' })
    running.current = new AbortController()
    const playingBookUuid = () => getAudioBookUuid(store.getState())
    await runMerge({
      dispatch,
      sourceBooks,
      serverUuid: targetServer.uuid,
      playingBookUuid,
      publish,
      signal: running.current.signal,
    })
    running.current = null
  }

  async function confirmListSwap() {
    const { report, mergedBookUuid } = state
    if (!report || !mergedBookUuid) return
    await swapListMemberships(report.listMemberships, mergedBookUuid)
    publish({ report: { ...report, listMemberships: [] } })
  }

  return { ...state, start: () => void start(), interrupt: () => running.current?.abort(), confirmListSwap }
}
