import { LiteRt, type LocalModelResult } from '#app/platform/local-models.ts'
import { litertModel } from './catalog.ts'
import { createModelEngine } from './model-engine.ts'
import {
  CONTEXT_TOKENS,
  type EngineRequest,
  errorResult,
  secondsSince,
  withRequestDefaults,
} from './requests.ts'

export const litertSupported = async (): Promise<boolean> => LiteRt?.isSupported().catch(() => false) ?? false

export const litertEngine = createModelEngine('litert', litertModel, {
  async load(uri) {
    if (!LiteRt) throw new Error('LiteRT-LM is not part of this build.')
    const modelPath = decodeURIComponent(uri.replace(/^file:\/\//, ''))
    await LiteRt.load({ modelPath, backend: 'gpu', maxNumTokens: CONTEXT_TOKENS })
  },
  release: async () => LiteRt?.release(),
})

/** Returns a loading error as the result's `error`, but throws when generating fails. */
export async function generateWithLitert(id: string, request: EngineRequest): Promise<LocalModelResult> {
  const start = performance.now()
  try {
    await litertEngine.ensureLoaded(id)
  } catch (error) {
    return errorResult(error, start)
  }
  const result = await LiteRt!.generate(withRequestDefaults(request))
  return { ...result, seconds: secondsSince(start) }
}
