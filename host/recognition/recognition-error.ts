import type { RecognitionCode } from '#app/platform/speech/recognition.ts'

/** An error by whose code the page knows why speech can't be recognised. */
export const recognitionError = (code: RecognitionCode, cause?: unknown): Error =>
  Object.assign(new Error(code, { cause }), { code })
