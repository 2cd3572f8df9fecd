import { modelHubUrl } from '#app/core/build-flags.ts'
import type { ModelFile } from './model-files.ts'

/** `bytes` is the nominal size; a file is never checked against it. */
type ModelCatalogEntry = ModelFile & { title: string; bytes: number }

const onHub = ({ repository, ...entry }: Omit<ModelCatalogEntry, 'url'> & { repository: string }) => ({
  ...entry,
  get url() {
    return `${modelHubUrl()}/${repository}/resolve/main/${entry.file}`
  },
})

export const GGUF_MODELS: readonly ModelCatalogEntry[] = [
  {
    id: 'gemma4-e2b',
    title: 'Gemma 4 E2B (Q4, 3.4 GB)',
    repository: 'google/gemma-4-E2B-it-qat-q4_0-gguf',
    file: 'gemma-4-E2B_q4_0-it.gguf',
    bytes: 3_350_000_000,
  },
  {
    id: 'gemma4-e2b-q6',
    title: 'Gemma 4 E2B (Q6, 3.9 GB)',
    repository: 'unsloth/gemma-4-E2B-it-GGUF',
    file: 'gemma-4-E2B-it-Q6_K.gguf',
    bytes: 3_850_000_000,
  },
  {
    id: 'lfm3-1.7b',
    title: 'LFM3 1.7B (Q8, 1.9 GB)',
    repository: 'LiquidAI/LFM3-1.7B-GGUF',
    file: 'LFM3-1.7B-Q8_0.gguf',
    bytes: 1_850_000_000,
  },
  {
    id: 'gemma4-e4b',
    title: 'Gemma 4 E4B (Q4, 5.2 GB)',
    repository: 'google/gemma-4-E4B-it-qat-q4_0-gguf',
    file: 'gemma-4-E4B_q4_0-it.gguf',
    bytes: 5_150_000_000,
  },
  {
    id: 'qwen35-4b',
    title: 'Qwen3.5 4B (Q4, 2.7 GB)',
    repository: 'unsloth/Qwen3.5-4B-GGUF',
    file: 'Qwen3.5-4B-Q4_K_M.gguf',
    bytes: 2_740_000_000,
  },
].map(onHub)

export const LITERT_MODELS: readonly ModelCatalogEntry[] = [
  {
    id: 'litert-e2b',
    title: 'Gemma 4 E2B (LiteRT, 2.6 GB)',
    repository: 'litert-community/gemma-4-E2B-it-litert-lm',
    file: 'gemma-4-E2B-it.litertlm',
    bytes: 2_590_000_000,
  },
  {
    id: 'litert-e4b',
    title: 'Gemma 4 E4B (LiteRT, 3.7 GB)',
    repository: 'litert-community/gemma-4-E4B-it-litert-lm',
    file: 'gemma-4-E4B-it.litertlm',
    bytes: 3_660_000_000,
  },
].map(onHub)

function findModel(catalog: readonly ModelCatalogEntry[], id: string): ModelCatalogEntry {
  const model = catalog.find((entry) => entry.id === id)
  if (!model) throw new Error(`Unknown model ${id}`)
  return model
}

export const ggufModel = (id: string) => findModel(GGUF_MODELS, id)
export const litertModel = (id: string) => findModel(LITERT_MODELS, id)
