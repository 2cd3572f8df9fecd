import { logger } from '#app/core/logging/logger.ts'

const reported = new Set<string>()

/** Whether an optional native module has that function. What a module lacks is logged once. */
export function hasNativeFunction(module: object | null | undefined, name: string, label: string): boolean {
  if (!module) return false
  if (typeof (module as Record<string, unknown>)[name] === 'function') return true
  const missing = `${label}.${name}`
  if (!reported.has(missing))
    logger.warn(
      `[native] ${missing} is not in this build of the app; skipping it (the app's script is newer than its native code)`,
    )
  reported.add(missing)
  return false
}
