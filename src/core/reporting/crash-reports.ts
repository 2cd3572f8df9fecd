import type { Breadcrumb, SeverityLevel } from '@sentry/browser'
import { markReported, wasReported } from './report-helpers.ts'

/** The interface to the crash-report service. Until a client is installed, every call does nothing. */

export type MessageDetails = {
  level?: SeverityLevel
  tags?: Record<string, string | number | boolean>
  extra?: Record<string, unknown>
  contexts?: Record<string, Record<string, unknown>>
  fingerprint?: string[]
  attachment?: { filename: string; data: string; contentType: string }
}
export type ReportUser = { id?: string | number; email?: string; username?: string }
export type CrashClient = {
  exception: (error: unknown, extra: Record<string, unknown>) => void
  message: (message: string, details: MessageDetails) => void
  breadcrumb: (crumb: Breadcrumb) => void
  setTags: (tags: Record<string, string>) => void
  setContext: (name: string, context: Record<string, unknown>) => void
  setUser: (user: ReportUser | null) => void
}

let client: Partial<CrashClient> = {}

export function installCrashClient(next: Partial<CrashClient> | undefined): void {
  client = next ?? {}
}

/** Reports an unexpected error. The same error is reported once, however many places catch it. */
export function reportException(error: unknown, extra: Record<string, unknown> = {}): void {
  if (wasReported(error)) return
  markReported(error)
  client.exception?.(error, extra)
}

/** Reports an event that has no error. A known kind of failure is logged as a `reportableError` instead. */
export const reportMessage = (message: string, details: MessageDetails = {}): void =>
  client.message?.(message, details)
export const addReportBreadcrumb = (crumb: Breadcrumb): void => client.breadcrumb?.(crumb)
export const setReportTags = (tags: Record<string, string>): void => client.setTags?.(tags)
export const setReportContext = (name: string, context: Record<string, unknown>): void =>
  client.setContext?.(name, context)
export const setReportUser = (user: ReportUser | null): void => client.setUser?.(user)
