import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import type { LocalModelRequest, LocalModelResult } from '#app/platform/local-models.ts'
import { localModelDeviceState } from './local-model.ts'

/* Code that the engines of downloaded models share. */

export const CONTEXT_TOKENS = 4096

export type EngineRequest = Pick<LocalModelRequest, 'instructions' | 'prompt'> & Partial<LocalModelRequest>

export const withRequestDefaults = ({
  instructions,
  prompt,
  maxTokens = 350,
  temperature = 0.2,
}: EngineRequest) => ({
  instructions,
  prompt,
  maxTokens,
  temperature,
})

/** `start` is a value of `performance.now()`. */
export const secondsSince = (start: number): number => (performance.now() - start) / 1000

export const textResult = async (text: string, start: number): Promise<LocalModelResult> => ({
  ...(await localModelDeviceState()),
  text,
  refused: false,
  seconds: secondsSince(start),
})

export const errorResult = async (error: unknown, start: number): Promise<LocalModelResult> => ({
  ...(await textResult('', start)),
  error: syncErrorMessage(error),
})
