import type { LocalModelsModule } from '#app/platform/local-models.ts'
import type { SpeechRecognition } from '#app/platform/speech/recognition.ts'

type OptionalModules = { linkedReadalongNative: SpeechRecognition; LocalModels: LocalModelsModule }
declare global {
  /** A device that has such a module puts it here before the app's script runs. The device host has none. */
  var optionalModules: Partial<OptionalModules> | undefined
}

export const optionalModule = <Name extends keyof OptionalModules>(
  name: Name,
): OptionalModules[Name] | null => globalThis.optionalModules?.[name] ?? null
