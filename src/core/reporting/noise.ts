import { httpStatusOf } from '#app/lib/errors/failure-code.ts'
import { recordOf } from '#app/lib/json/loose-json.ts'

/** Tells defects of the app from failures of the network or of a server. */

const unreachableTexts = [
  'Network request failed',
  'The request timed out',
  'The Internet connection appears to be offline',
  'Could not connect to the server',
  '(CKErrorDomain error 3.)',
  '(CKErrorDomain error 4.)',
  'Unable to resolve host',
  'UnknownHostException',
  'Fetch request has been canceled',
  'FetchRequestCanceledException',
  'Error connecting to CloudKit daemon',
]
const noCloudAccountText = 'requires an authenticated account'

export type NoiseVerdict = { drop: false } | { drop: true; reason: string }
type ClassifiedEvent = {
  contexts?: { response?: { status_code?: unknown } }
  exception?: { values?: { value?: string }[] }
  message?: unknown
}

export function classifyNoise({ contexts, exception, message }: ClassifiedEvent): NoiseVerdict {
  const status = contexts?.response?.status_code
  if (typeof status === 'number' && status >= 500) return { drop: true, reason: `upstream HTTP ${status}` }
  const texts = [...(exception?.values ?? []).map(({ value }) => value), message]
  const appears = (noise: string) => texts.some((text) => typeof text === 'string' && text.includes(noise))
  const unreachable = unreachableTexts.find(appears)
  if (unreachable) return { drop: true, reason: `unreachable server: ${unreachable}` }
  if (appears(noCloudAccountText))
    return { drop: true, reason: `not signed in to iCloud: ${noCloudAccountText}` }
  return { drop: false }
}

/** One line, without the stack. Never throws. */
export function failureText(error: unknown): string {
  if (error instanceof Error) return `${error.name}: ${error.message}`
  const fields = recordOf(error)
  try {
    return [fields.error, fields.message].find((text) => typeof text === 'string') ?? String(error)
  } catch {
    return ''
  }
}

export type FetchFailureKind = 'auth' | 'http5xx' | 'http4xx' | 'network' | 'parse' | 'other'

export function fetchFailureKind(error: unknown): FetchFailureKind {
  const { name, authExpired } = recordOf(error)
  const status = httpStatusOf(error) ?? 0
  if (name === 'PlexAuthenticationError' || authExpired === true || status === 401) return 'auth'
  if (status >= 500) return 'http5xx'
  if (status >= 400) return 'http4xx'
  const message = failureText(error)
  if (classifyNoise({ message }).drop) return 'network'
  return name === 'SyntaxError' || /JSON|Unexpected token|parse/i.test(message) ? 'parse' : 'other'
}

export const isReportableFetchFailure = (kind: FetchFailureKind): boolean =>
  kind === 'http4xx' || kind === 'parse' || kind === 'other'
