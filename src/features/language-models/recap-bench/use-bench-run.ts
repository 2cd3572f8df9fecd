import { useEffect, useRef, useState } from 'react'
import { logger } from '#app/core/logging/logger.ts'
import { releaseEngines } from '#app/features/language-models/engines.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import type { RecapBenchChapter, RecapBenchResult } from './results.ts'
import { RecapBenchCancelled, type RecapBenchOptions, runRecapBench } from './run-bench.ts'

/** Allows one run at a time. Closing the screen stops it, because nobody could stop it or see its result afterwards. */
export function useBenchRun(setMessage: (message: string | null) => void) {
  /** The requested number of chapters of the current run. */
  const [runningChapters, setRunningChapters] = useState<number | null>(null)
  const [chapters, setChapters] = useState<RecapBenchChapter[]>([])
  const [result, setResult] = useState<RecapBenchResult | null>(null)
  const stopRequested = useRef(false)

  useEffect(
    () => () => {
      stopRequested.current = true
      void releaseEngines()
    },
    [],
  )

  async function start(options: RecapBenchOptions) {
    if (runningChapters !== null) return
    stopRequested.current = false
    setRunningChapters(options.chapters)
    setChapters([])
    setResult(null)
    setMessage(null)
    try {
      setResult(
        await runRecapBench({
          ...options,
          onChapter: (chapter) => setChapters((earlier) => [...earlier, chapter]),
          shouldCancel: () => stopRequested.current,
        }),
      )
    } catch (error) {
      if (!(error instanceof RecapBenchCancelled)) {
        const message = syncErrorMessage(error) || 'The bench stopped.'
        setMessage(message)
        logger.warn(`[recap-bench] stopped: ${message}`)
      }
    }
    setRunningChapters(null)
    if (options.engine?.kind !== 'apple') void releaseEngines()
  }
  function stop() {
    stopRequested.current = true
  }
  return { runningChapters, chapters, result, start, stop }
}
