import { useMemo } from 'react'
import { TTS_GENERATION_ENABLED } from '#app/core/build-flags.ts'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { createNarrationState, pickEntryNarrationJob } from '#app/features/book-menu/narration-action.ts'
import { useListNarrationJobBooksQuery } from '#app/features/library/index-endpoints.ts'
import { HAS_NARRATION } from '#app/platform/system.ts'
import { useAppDispatch } from '#app/store/hooks.ts'
import { startNarrationGeneration } from './requests.ts'

/** Returns an entry's narration job, whether "Generate Audio" is available, and that action. */
export function useCreateNarration(entry: EntryBook | null | undefined) {
  const dispatch = useAppDispatch()
  const { data: booksWithJobs } = useListNarrationJobBooksQuery(undefined, {
    skip: (entry?.sources.length ?? 0) < 2,
  })
  return useMemo(() => {
    const job = pickEntryNarrationJob(entry, booksWithJobs)
    const state = createNarrationState({
      enabled: TTS_GENERATION_ENABLED,
      platformSupported: HAS_NARRATION,
      book: entry && { ...entry, narrationJob: job },
    })
    // A failed job is repeated for the copy that has it
    const run = () => {
      if (state.kind === 'available')
        void startNarrationGeneration(job?.bookUuid ?? state.targetBookUuid, dispatch)
    }
    return { job, state, run }
  }, [entry, booksWithJobs, dispatch])
}
