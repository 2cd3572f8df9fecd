import { useCallback, useEffect, useState } from 'react'
import {
  downloadEngineModel,
  engineModelBytes,
  engineModelDownloaded,
  type RecapEngine,
  recapEngineLabel,
  removeEngineModel,
} from '#app/features/language-models/engines.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'

type FileStatus = { downloaded: boolean; bytes: number }
export type ModelFileState = ReturnType<typeof useModelFile>

async function readStatus(engine: RecapEngine): Promise<Record<string, FileStatus>> {
  const [downloaded, bytes] = await Promise.all([engineModelDownloaded(engine), engineModelBytes(engine)])
  return { [recapEngineLabel(engine)]: { downloaded, bytes } }
}

/** The chosen model's file. `downloaded` is undefined until known, and `progress` null unless a download runs. */
export function useModelFile(engine: RecapEngine, setMessage: (message: string | null) => void) {
  // By model, because the user can choose another one during a download
  const [statuses, setStatuses] = useState<Record<string, FileStatus>>({})
  const [progress, setProgress] = useState<number | null>(null)
  const [removing, setRemoving] = useState(false)
  const store = useCallback(
    (status: Record<string, FileStatus>) => setStatuses((others) => ({ ...others, ...status })),
    [],
  )

  useEffect(() => {
    readStatus(engine).then(store, (error: unknown) => setMessage(syncErrorMessage(error)))
  }, [engine, setMessage, store])

  async function change(work: Promise<void>, fallbackMessage: string) {
    setMessage(null)
    try {
      await work.finally(() => readStatus(engine).then(store))
    } catch (error) {
      setMessage(syncErrorMessage(error) || fallbackMessage)
    }
  }
  async function download() {
    if (progress !== null) return
    setProgress(0)
    await change(downloadEngineModel(engine, setProgress), 'Download failed.')
    setProgress(null)
  }
  async function remove() {
    if (removing || progress !== null) return
    setRemoving(true)
    await change(removeEngineModel(engine), 'Removal failed.')
    setRemoving(false)
  }

  const status = statuses[recapEngineLabel(engine)]
  return { downloaded: status?.downloaded, bytes: status?.bytes ?? 0, progress, removing, download, remove }
}
