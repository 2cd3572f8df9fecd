import { logger } from '#app/core/logging/logger.ts'
import { gguf, type LocalModelResult } from '#app/platform/local-models.ts'
import { ggufModel } from './catalog.ts'
import {
  downloadModelFile,
  modelFileBytes,
  modelFileDownloaded,
  modelFilePath,
  type ModelProgress,
  removeModelFile,
} from './model-files.ts'
import {
  CONTEXT_TOKENS,
  type EngineRequest,
  errorResult,
  secondsSince,
  textResult,
  withRequestDefaults,
} from './requests.ts'

/** Some models write this even with thinking switched off. */
const EMPTY_THINKING = /^\s*<think>\s*<\/think>\s*/i

let loadedId: string | null = null

export const ggufModelDownloaded = async (id: string) => modelFileDownloaded(ggufModel(id).file)
export const ggufModelBytes = async (id: string) => modelFileBytes(ggufModel(id).file)
export const downloadGgufModel = async (id: string, onProgress?: ModelProgress) =>
  downloadModelFile(ggufModel(id), onProgress, 'gguf')

export async function removeGgufModel(id: string): Promise<void> {
  if (loadedId === id) await releaseGguf()
  await removeModelFile(ggufModel(id), 'gguf')
}

export async function releaseGguf(): Promise<void> {
  if (loadedId === null) return
  loadedId = null
  await gguf.release().catch(() => {})
}

async function ensureLoaded(id: string): Promise<void> {
  if (loadedId === id) return
  await releaseGguf()
  const start = performance.now()
  await gguf.load(modelFilePath(ggufModel(id).file), CONTEXT_TOKENS)
  logger.info(`[gguf] loaded ${id} in ${secondsSince(start).toFixed(1)} s`)
  loadedId = id
}

/** Never throws: errors are returned as the result's `error`. The model stays loaded for the next request. */
export async function generateWithGguf(id: string, request: EngineRequest): Promise<LocalModelResult> {
  const start = performance.now()
  try {
    await ensureLoaded(id)
    const text = await gguf.complete(withRequestDefaults(request))
    return await textResult(text.replace(EMPTY_THINKING, '').trim(), start)
  } catch (error) {
    return errorResult(error, start)
  }
}
