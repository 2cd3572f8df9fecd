import { pathOf } from '../files/paths.ts'
import type { GgufModel, GgufRequest, GgufTasks } from '../gguf/child.ts'
import { onPageGone } from '../page-gone.ts'
import { createTaskProcess, forkTasks } from '../task-process.ts'

const llama = createTaskProcess<GgufTasks>(
  () => forkTasks(new URL('../gguf/child.ts', import.meta.url)),
  'The language model stopped unexpectedly.',
)
let loaded: GgufModel | undefined

/** Replaces the loaded model. After a failure none is loaded. */
export async function load(uri: string, contextSize: number): Promise<void> {
  release()
  const model = { path: pathOf(uri), contextSize }
  try {
    await llama.run('load', model)
    loaded = model
  } catch (error) {
    release()
    throw error
  }
}

/** Answers a system and a user message, formatted with the model's own chat template, without thinking. */
export async function complete(request: GgufRequest): Promise<string> {
  if (!loaded) throw new Error('No language model is loaded.')
  return llama.run('complete', { ...request, model: loaded })
}

/** Fails the request in progress. */
export function release(): void {
  loaded = undefined
  llama.stop()
}

onPageGone(release)
