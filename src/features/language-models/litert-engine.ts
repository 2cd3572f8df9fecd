import {
  LiteRt,
  type LiteRtLoadOptions,
  type LocalModelRequest,
  type LocalModelResult,
} from '#app/platform/local-models.ts'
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

async function loadLitert(options: LiteRtLoadOptions): Promise<void> {
  if (!LiteRt) throw new Error('LiteRT-LM is not part of this build.')
  await LiteRt.load(options)
}
const generateWithLitertEngine = (request: LocalModelRequest) => LiteRt!.generate(request)
const releaseLitertEngine = async () => LiteRt?.release()

const engine = createModelEngine('litert', litertModel, {
  load: (uri) =>
    loadLitert({
      modelPath: decodeURIComponent(uri.replace(/^file:\/\//, '')),
      backend: 'gpu',
      maxNumTokens: CONTEXT_TOKENS,
    }),
  release: releaseLitertEngine,
})
export const {
  downloaded: litertModelDownloaded,
  bytes: litertModelBytes,
  download: downloadLitertModel,
  release: releaseLitert,
} = engine

/** Frees the runtime whatever model it holds, as it may keep that file open. */
export async function removeLitertModel(id: string): Promise<void> {
  await releaseLitert()
  await engine.remove(id)
}

/** Returns a loading error as the result's `error`, but throws when generating fails. */
export async function generateWithLitert(id: string, request: EngineRequest): Promise<LocalModelResult> {
  const start = performance.now()
  try {
    await engine.ensureLoaded(id)
  } catch (error) {
    return errorResult(error, start)
  }
  const result = await generateWithLitertEngine(withRequestDefaults(request))
  return { ...result, seconds: secondsSince(start) }
}
