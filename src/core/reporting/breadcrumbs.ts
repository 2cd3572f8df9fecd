import { logger } from '#app/core/logging/logger.ts'
import { obfuscateId } from '#app/lib/errors/redaction.ts'

/** Fixed-form log lines for the milestones of a run. They name no book. */

type Optional = string | null | undefined

const writeLine = (...parts: Optional[]) => logger.info(['bc', ...parts].filter(Boolean).join(' '))
const bookPart = (uuid: Optional) => uuid && obfuscateId(uuid)
const reasonPart = (reason: Optional) => reason && `reason=${reason}`

export const breadcrumbAppState = (state: string): void => writeLine(`app:${state}`)
export const breadcrumbPlayback = (event: string, bookUuid?: Optional): void =>
  writeLine(`playback:${event}`, bookPart(bookUuid))
export const breadcrumbSync = (event: string, fields: Record<string, string | number | boolean> = {}): void =>
  writeLine(`sync:${event}`, ...Object.entries(fields).map(([key, value]) => `${key}=${value}`))
export const breadcrumbDownloadBatch = (event: string, count: number, reason?: Optional): void =>
  writeLine(`download:${event}`, `n=${count}`, reasonPart(reason))
export const breadcrumbMigration = (step: string, count?: number): void =>
  writeLine(`migration:${step}`, count === undefined ? undefined : `n=${count}`)
