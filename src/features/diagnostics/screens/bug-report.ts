import {
  createEventEnvelope,
  getEnvelopeEndpointWithUrlEncodedAuth,
  makeDsn,
  serializeEnvelope,
} from '@sentry/core'
import { crashReportsDsn } from '#app/core/build-flags.ts'
import { deviceFetch } from '#app/platform/network.ts'

export const BUG_REPORT_MAX_LENGTH = 4000
export const BUG_REPORT_DISCLOSURE =
  'Send shares your description with Lectern Voduro through Sentry. No screenshots, logs or account details are attached. Automatic crash reporting stays as you set it. Please leave out private information.'

/** The report contains the description and nothing else. Errors are worded for the user. */
function bugReportBody(description: string, eventId: string): string {
  const message = description.trim()
  if (!message || message.length > BUG_REPORT_MAX_LENGTH)
    throw new Error('Enter a description of up to 4,000 characters.')
  if (!/^[0-9a-f]{32}$/.test(eventId))
    throw new Error('The report could not be prepared. Please reopen this form.')
  const body = serializeEnvelope(
    createEventEnvelope({
      event_id: eventId,
      type: 'feedback',
      level: 'info',
      contexts: { feedback: { message } },
      sdk: { settings: { infer_ip: 'never' } },
    }),
  )
  if (typeof body !== 'string') throw new Error('The report could not be prepared. Please try again.')
  return body
}

/** Sends a report directly, even if crash reports are off. Resolves only when the service has accepted it. */
export async function submitBugReport(
  description: string,
  eventId: string,
  { signal, timeoutMs = 15_000 }: { signal?: AbortSignal; timeoutMs?: number } = {},
): Promise<void> {
  const body = bugReportBody(description, eventId)
  const dsn = crashReportsDsn() && makeDsn(crashReportsDsn())
  if (!dsn) throw new Error('Bug reporting is unavailable in this version of the app.')
  if (signal?.aborted) throw new Error('Report cancelled.')
  const response = await deviceFetch(getEnvelopeEndpointWithUrlEncodedAuth(dsn), {
    method: 'POST',
    headers: { 'Content-Type': 'application/x-sentry-envelope' },
    body,
    signal: AbortSignal.any([AbortSignal.timeout(timeoutMs), ...(signal ? [signal] : [])]),
  }).catch((cause: unknown) => {
    throw new Error(
      'Could not confirm delivery. Your description is still here. Check your connection and try again.',
      { cause },
    )
  })
  if (!response.ok) throw new Error('Sentry did not accept this report. Please try again later.')
}
