import type { Event } from '@sentry/browser'
import { addReportBreadcrumb } from '#app/core/reporting/crash-reports.ts'
import { classifyNoise } from '#app/core/reporting/noise.ts'
import { freshContexts } from '#app/core/reporting/repro-trail.ts'
import { redactErrorText, redactLogValue } from '#app/lib/errors/redaction.ts'

/** Filters and redacts error events before they leave the device. */

const PER_FINGERPRINT_LIMIT = 3
const PER_RUN_LIMIT = 40
const uuids = /[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}/gi

function budgetFingerprint({ exception, message }: Event): string {
  const first = exception?.values?.[0]
  const text = first ? `${first.type ?? ''}: ${first.value ?? ''}` : (message ?? '')
  return text
    .replace(uuids, '<uuid>')
    .replace(/0x[0-9a-f]+/gi, '<ptr>')
    .replace(/\d+/g, '<n>')
    .slice(0, 300)
}

type Spending = { send: true } | { send: false; reason: 'repeat' | 'run-limit'; firstDrop: boolean }

export function createSentryBudget() {
  const counts = new Map<string, number>()
  let admitted = 0
  return function spend(event: Event): Spending {
    const fingerprint = budgetFingerprint(event)
    const count = (counts.get(fingerprint) ?? 0) + 1
    counts.set(fingerprint, count)
    if (count > PER_FINGERPRINT_LIMIT)
      return { send: false, reason: 'repeat', firstDrop: count === PER_FINGERPRINT_LIMIT + 1 }
    if (++admitted <= PER_RUN_LIMIT) return { send: true }
    return { send: false, reason: 'run-limit', firstDrop: admitted === PER_RUN_LIMIT + 1 }
  }
}

/**
 * Removes what error messages could reveal: books are named in quotation marks, by their id or their file, and servers
 * by their address.
 */
const redact = (text: string) =>
  redactErrorText(text)
    .replace(/“[^”]{1,300}”|"[^"]{1,300}"/g, '<text>')
    .replace(uuids, '<uuid>')
    .replace(/[^:'\n]{1,200}\.(?:epub|m4[ab]|mp[34]|flac|ogg|opus|pdf|zip)\b/gi, ' <file>')
    .replace(/\b\d{1,3}(?:\.\d{1,3}){3}(?::\d+)?/g, '<address>')

function redactExtra(name: string, given: unknown): unknown {
  const value = redactLogValue(name, given)
  if (typeof value === 'string') return redact(value)
  if (Array.isArray(value)) return value.map((item) => redactExtra(name, item))
  // The client has already limited the depth, so the recursion ends
  if (typeof value === 'object' && value !== null) return redactExtras(value)
  return value
}
const redactExtras = (extra: object) =>
  Object.fromEntries(Object.entries(extra).map(([name, value]) => [name, redactExtra(name, value)]))

function scrubSentryEvent<E extends Event>(event: E): E {
  for (const exception of event.exception?.values ?? []) exception.value &&= redact(exception.value)
  event.message &&= redact(event.message)
  event.extra &&= redactExtras(event.extra)
  return event
}

/** A simulator reports its processor instead of a model. */
export const resolveModelIdentifier = (modelId: string | null): string =>
  modelId && !['arm64', 'arm64e', 'x86_64', 'i386'].includes(modelId) ? modelId : 'unknown'

export const deviceModelTags = (modelId: string | null, modelName: string | null) => ({
  'device.model_id': resolveModelIdentifier(modelId),
  'device.model_name': modelName || 'unknown',
})

export function applyModelIdentifier<E extends Event>(event: E, identifier: string): E {
  const device = event.contexts?.device
  if (!device || identifier === 'unknown' || device.model_id === identifier) return event
  if (device.model_id) event.tags = { ...event.tags, 'device.board': device.model_id }
  device.model_id = identifier
  return event
}

function withReproContext<E extends Event>(event: E): E {
  return { ...event, contexts: { ...event.contexts, ...freshContexts() } }
}

export function createEventFilter(modelIdentifier: string) {
  const spend = createSentryBudget()
  const noteDrop = (category: string, message: string) =>
    addReportBreadcrumb({ category, level: 'warning', message })
  return <E extends Event>(event: E): E | null => {
    const noise = classifyNoise(event)
    if (noise.drop) {
      noteDrop('network', `dropped non-defect event (${noise.reason})`)
      return null
    }
    const spent = spend(event)
    if (spent.send) return withReproContext(applyModelIdentifier(scrubSentryEvent(event), modelIdentifier))
    if (spent.firstDrop) noteDrop('sentry-budget', `further events dropped this launch (${spent.reason})`)
    return null
  }
}
