import { logger } from '#app/core/logging/logger.ts'
import { reportException } from '#app/core/reporting/crash-reports.ts'

/** Describes a thrown value, which may be of any type. */
function describeThrown(thrown: unknown): string {
  if (thrown instanceof Error) return thrown.stack || `${thrown.name}: ${thrown.message}`
  if (typeof thrown === 'string') return thrown
  try {
    return JSON.stringify(thrown) ?? String(thrown)
  } catch {
    return String(thrown)
  }
}

let installed = false
let rejections = 0

/** Logs uncaught errors. The browser still handles them as usual. */
export function installGlobalErrorHandlers(): void {
  if (installed) return
  installed = true
  globalThis.addEventListener('error', ({ error, message }) => {
    // Not an error: the browser only reports some sizes in the next frame
    if (!error && message.startsWith('ResizeObserver loop')) return
    logger.error(`uncaught error: ${describeThrown(error ?? message)}`)
    reportException(error ?? message)
  })
  globalThis.addEventListener('unhandledrejection', ({ reason }) => {
    logger.error(`unhandled rejection #${rejections++}: ${describeThrown(reason)}`)
    reportException(reason)
  })
}
