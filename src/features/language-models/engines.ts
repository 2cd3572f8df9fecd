import type { LocalModelRequest, LocalModelResult } from '#app/platform/local-models.ts'
import {
  downloadGgufModel,
  generateWithGguf,
  ggufModelBytes,
  ggufModelDownloaded,
  releaseGguf,
  removeGgufModel,
} from './gguf-engine.ts'
import {
  downloadLitertModel,
  generateWithLitert,
  litertModelBytes,
  litertModelDownloaded,
  releaseLitert,
  removeLitertModel,
} from './litert-engine.ts'
import { generateWithLocalModel } from './local-model.ts'
import type { ModelProgress } from './model-files.ts'

/** "apple" is the device's built-in model. `model` is an id in the catalog of its kind. */
export type RecapEngine = { kind: 'apple' } | { kind: 'gguf' | 'litert'; model: string }

export const BUILT_IN_ENGINE: RecapEngine = { kind: 'apple' }

type EngineOperations = {
  downloaded: (id: string) => Promise<boolean>
  bytes: (id: string) => Promise<number>
  download: (id: string, onProgress?: ModelProgress) => Promise<void>
  remove: (id: string) => Promise<void>
  generate: (id: string, request: LocalModelRequest) => Promise<LocalModelResult>
}

const ENGINES: Record<RecapEngine['kind'], EngineOperations> = {
  apple: {
    downloaded: async () => true,
    bytes: async () => 0,
    download: async () => {},
    remove: async () => {},
    generate: (_id, request) => generateWithLocalModel(request),
  },
  gguf: {
    downloaded: ggufModelDownloaded,
    bytes: ggufModelBytes,
    download: downloadGgufModel,
    remove: removeGgufModel,
    generate: generateWithGguf,
  },
  litert: {
    downloaded: litertModelDownloaded,
    bytes: litertModelBytes,
    download: downloadLitertModel,
    remove: removeLitertModel,
    generate: generateWithLitert,
  },
}

export const recapEngineLabel = (engine: RecapEngine): string =>
  engine.kind === 'apple' ? 'apple' : engine.model

export const engineModelDownloaded = (engine: RecapEngine) =>
  ENGINES[engine.kind].downloaded(recapEngineLabel(engine))
export const engineModelBytes = (engine: RecapEngine) => ENGINES[engine.kind].bytes(recapEngineLabel(engine))
export const downloadEngineModel = (engine: RecapEngine, onProgress?: ModelProgress) =>
  ENGINES[engine.kind].download(recapEngineLabel(engine), onProgress)
export const removeEngineModel = (engine: RecapEngine) =>
  ENGINES[engine.kind].remove(recapEngineLabel(engine))
export const generateWithEngine = (engine: RecapEngine, request: LocalModelRequest) =>
  ENGINES[engine.kind].generate(recapEngineLabel(engine), request)

export async function releaseEngines(): Promise<void> {
  await Promise.all([releaseGguf(), releaseLitert()])
}
