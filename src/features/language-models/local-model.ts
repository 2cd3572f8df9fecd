import {
  type LocalModelAvailability,
  type LocalModelDeviceState,
  type LocalModelRequest,
  type LocalModelResult,
  LocalModels,
  type TranscriptTrack,
} from '#app/platform/local-models.ts'

/* The device's own language model. Each function is safe to call where there is none. */

const UNAVAILABLE: LocalModelAvailability = { available: false, osSupported: false, reason: 'os' }
const UNKNOWN_STATE: LocalModelDeviceState = {
  thermalState: 'unknown',
  availableMemoryBytes: 0,
  lowPowerMode: false,
}
export const UNAVAILABLE_RESULT: LocalModelResult = {
  ...UNKNOWN_STATE,
  text: '',
  refused: false,
  error: 'unavailable',
  seconds: 0,
}

export const localModelAvailability = async (): Promise<LocalModelAvailability> =>
  LocalModels?.availability() ?? UNAVAILABLE

export const generateWithLocalModel = async (request: LocalModelRequest): Promise<LocalModelResult> =>
  LocalModels?.generate(request) ?? UNAVAILABLE_RESULT

export const localModelDeviceState = async (): Promise<LocalModelDeviceState> =>
  LocalModels?.deviceState() ?? UNKNOWN_STATE

export const readTranscriptTracks = async (uri: string): Promise<TranscriptTrack[]> =>
  LocalModels?.transcriptTracks(uri).catch(() => []) ?? []
