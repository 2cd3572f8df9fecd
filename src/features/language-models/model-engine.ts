import { logger } from '#app/core/logging/logger.ts'
import {
  downloadModelFile,
  type ModelFile,
  modelFileBytes,
  modelFileDownloaded,
  modelFilePath,
  type ModelProgress,
  removeModelFile,
} from './model-files.ts'
import { secondsSince } from './requests.ts'

type Runtime = { load: (uri: string) => Promise<unknown>; release: () => Promise<unknown> }

/** Manages the downloaded models of a runtime, which holds one of them in memory. `tag` starts its log lines. */
export function createModelEngine(tag: string, findModel: (id: string) => ModelFile, runtime: Runtime) {
  let loadedId: string | null = null
  async function release(): Promise<void> {
    if (loadedId === null) return
    loadedId = null
    await runtime.release().catch(() => {})
  }
  return {
    release,
    downloaded: async (id: string) => modelFileDownloaded(findModel(id).file),
    bytes: async (id: string) => modelFileBytes(findModel(id).file),
    download: async (id: string, onProgress?: ModelProgress) =>
      downloadModelFile(findModel(id), onProgress, tag),
    remove: async (id: string) => {
      if (loadedId === id) await release()
      await removeModelFile(findModel(id), tag)
    },
    async ensureLoaded(id: string): Promise<void> {
      if (loadedId === id) return
      await release()
      const start = performance.now()
      await runtime.load(modelFilePath(findModel(id).file))
      logger.info(`[${tag}] loaded ${id} in ${secondsSince(start).toFixed(1)} s`)
      loadedId = id
    },
  }
}
