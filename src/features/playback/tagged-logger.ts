import { logger } from '#app/core/logging/logger.ts'

/** A logger whose lines start with an area tag. */
export function taggedLogger(tag: string) {
  const at =
    (level: 'debug' | 'info' | 'warn' | 'error') =>
    (message: string, ...values: unknown[]): void =>
      logger[level](`${tag} ${message}`, ...values)
  return { debug: at('debug'), info: at('info'), warn: at('warn'), error: at('error') }
}
