import { gguf, type LocalModelResult } from '#app/platform/local-models.ts'
import { ggufModel } from './catalog.ts'
import { createModelEngine } from './model-engine.ts'
import {
  CONTEXT_TOKENS,
  type EngineRequest,
  errorResult,
  textResult,
  withRequestDefaults,
} from './requests.ts'

/** Some models write this even with thinking switched off. */
const EMPTY_THINKING = /^\s*<think>\s*<\/think>\s*/i

const engine = createModelEngine('gguf', ggufModel, {
  load: (uri) => gguf.load(uri, CONTEXT_TOKENS),
  release: () => gguf.release(),
})
export const {
  downloaded: ggufModelDownloaded,
  bytes: ggufModelBytes,
  download: downloadGgufModel,
  remove: removeGgufModel,
  release: releaseGguf,
} = engine

/** Never throws: errors are returned as the result's `error`. The model stays loaded for the next request. */
export async function generateWithGguf(id: string, request: EngineRequest): Promise<LocalModelResult> {
  const start = performance.now()
  try {
    await engine.ensureLoaded(id)
    const text = await gguf.complete(withRequestDefaults(request))
    return await textResult(text.replace(EMPTY_THINKING, '').trim(), start)
  } catch (error) {
    return errorResult(error, start)
  }
}
