type Recording = { stop: () => Promise<unknown> }
type ProfilerClass = new (options: { sampleInterval: number; maxBufferSize: number }) => Recording

const SAMPLE_INTERVAL_MS = 10
const browser: typeof globalThis & { Profiler?: ProfilerClass } = globalThis

/**
 * The script engine's sampling profiler, where the browser has one. Starting throws unless the host was started with
 * `LECTERN_JS_PROFILING=true`. Returns the function that stops it and gives the profile.
 */
export function scriptSampler(): ((maxMs: number) => () => Promise<string>) | undefined {
  const { Profiler } = browser
  if (!Profiler) return undefined
  return (maxMs) => {
    try {
      const recording = new Profiler({
        sampleInterval: SAMPLE_INTERVAL_MS,
        maxBufferSize: maxMs / SAMPLE_INTERVAL_MS,
      })
      return async () => JSON.stringify(await recording.stop())
    } catch (error) {
      if (!(error instanceof DOMException) || error.name !== 'NotAllowedError') throw error
      throw new Error('Start the app with LECTERN_JS_PROFILING=true to record a profile.', { cause: error })
    }
  }
}
