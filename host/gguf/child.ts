import { getLlama, LlamaChat, LlamaLogLevel, resolveChatWrapper } from 'node-llama-cpp'
import { serveTasks } from '../task-process.ts'

/* The llama.cpp process. It holds one model for as long as it lives: the host ends it to free the memory. */

export type GgufModel = { path: string; contextSize: number }
export type GgufRequest = { instructions: string; prompt: string; maxTokens: number; temperature: number }

/** The binding has one size for both batches, and queues tokens itself: this is the physical one. */
const BATCH_TOKENS = 512
const MAX_GPU_LAYERS = 99

async function openChat({ path, contextSize }: GgufModel): Promise<LlamaChat> {
  let reason: string | undefined
  const llama = await getLlama({
    // only the Mac's build has GPU support: see the overrides in package.json
    gpu: process.platform === 'darwin' ? 'auto' : false,
    build: 'never',
    skipDownload: true,
    progressLogs: false,
    logLevel: LlamaLogLevel.error,
    logger: (_level, message) => {
      reason ??= /error loading model: (.+)/.exec(message)?.[1]
    },
  })
  const model = await llama
    .loadModel({ modelPath: path, gpuLayers: { max: MAX_GPU_LAYERS }, useMlock: false })
    .catch((error: Error) => {
      // llama.cpp says why only in its log
      throw reason ? new Error(`${error.message}: ${reason}`) : error
    })
  const context = await model.createContext({ contextSize, batchSize: BATCH_TOKENS, flashAttention: 'auto' })
  const chatWrapper = resolveChatWrapper(model, {
    customWrapperSettings: {
      jinjaTemplate: { reasoning: false },
      gemma4: { reasoning: false },
      qwen: { thoughts: 'discourage' },
    },
  })
  return new LlamaChat({ contextSequence: context.getSequence(), chatWrapper })
}

/** By default the binding would drop part of the prompt without a word. */
function failOnFullContext(): never {
  throw new Error("The text is too long for the model's context window.")
}

let chat: LlamaChat | undefined

const tasks = {
  async load(model: GgufModel): Promise<void> {
    chat ??= await openChat(model)
  },

  /** Names the model too, since this process may be the successor of one that crashed. */
  async complete({ model, instructions, prompt, ...sampling }: GgufRequest & { model: GgufModel }) {
    chat ??= await openChat(model)
    const { response } = await chat.generateResponse(
      [
        { type: 'system', text: instructions },
        { type: 'user', text: prompt },
        { type: 'model', response: [] },
      ],
      {
        maxTokens: sampling.maxTokens,
        temperature: sampling.temperature,
        repeatPenalty: false,
        contextShift: { strategy: failOnFullContext },
      },
    )
    return response
  },
}
export type GgufTasks = typeof tasks

serveTasks(tasks)
// a plain exit would wait for the evaluation in progress
process.on('disconnect', () => process.kill(process.pid, 'SIGKILL'))
