import { chunk } from 'es-toolkit/array'
import { bookOrbitUrl } from '#app/lib/addresses/bookorbit-url.ts'
import { isRecord } from '#app/lib/json/is-record.ts'
import { listOf } from '#app/lib/json/loose-json.ts'
import { deviceFetch } from '#app/platform/network.ts'
import { type BookOrbitClient, post } from '#app/services/bookorbit/client.ts'
import { SIGN_IN_AGAIN } from '#app/services/bookorbit/errors.ts'
import { fail, idOrNull, isOneOf } from '#app/services/bookorbit/validators.ts'
import { REQUEST_STATUSES, type RequestMedium } from './request.ts'
import {
  availabilityKey,
  type AvailabilityMap,
  type MediumChoice,
  parseCandidate,
  type RequestCandidate,
  type RequestWork,
} from './works.ts'

const SEARCH_TIMEOUT_MS = 90_000
const AVAILABILITY_BATCH = 50

function searchPath(text: string, choice: MediumChoice): string | null {
  const title = text.trim().slice(0, 500)
  const query = new URLSearchParams({ title })
  if (choice === 'both') query.set('mediaKinds', 'ebook,audiobook')
  else query.set('mediaKind', choice)
  return title ? `/metadata-fetch/stream?${query}` : null
}

function candidateOfEvent(event: string): RequestCandidate | null {
  const values = (field: string) =>
    event.split('\n').flatMap((line) => (line.startsWith(field) ? line.slice(field.length).trim() : []))
  if ((values('event:')[0] || 'message') !== 'message') return null
  try {
    return parseCandidate(JSON.parse(values('data:').join('\n')))
  } catch {
    return null
  }
}

/** Reads the complete server-sent events of a text. `rest` is the start of the next one. */
export function readSseEvents(buffer: string): { candidates: RequestCandidate[]; rest: string } {
  const events = buffer.replaceAll('\r\n', '\n').split('\n\n')
  const rest = events.pop() ?? ''
  return { candidates: events.flatMap((event) => candidateOfEvent(event) ?? []), rest }
}

type Search = { signal: AbortSignal; onCandidates: (candidates: RequestCandidate[]) => void }

/**
 * Reads the answer as it arrives. Returns the HTTP status. A cancellation or the time limit ends the search without an
 * error, and keeps what has arrived.
 */
async function readStream(
  url: string,
  token: string,
  { signal: cancelled, onCandidates }: Search,
): Promise<number> {
  const signal = AbortSignal.any([cancelled, AbortSignal.timeout(SEARCH_TIMEOUT_MS)])
  let buffer = ''
  function take(text: string) {
    const { candidates, rest } = readSseEvents(buffer + text)
    buffer = rest
    if (candidates.length && !cancelled.aborted) onCandidates(candidates)
  }
  try {
    const headers = { Accept: 'text/event-stream', Authorization: `Bearer ${token}` }
    const { status, body } = await deviceFetch(url, { headers, signal, redirect: 'error' })
    if (status !== 200 || !body) return status
    const reader = body.getReader()
    const decoder = new TextDecoder()
    for (let part = await reader.read(); !part.done; part = await reader.read())
      take(decoder.decode(part.value, { stream: true }))
    take('\n\n')
  } catch {
    if (!signal.aborted) fail('Could not reach BookOrbit to search.')
  }
  return 200
}

/** Searches the server's metadata sources, and calls back with the candidates as they arrive. */
export async function streamRequestSearch(
  client: BookOrbitClient,
  text: string,
  choice: MediumChoice,
  search: Search,
): Promise<void> {
  const path = searchPath(text, choice)
  if (!path) return
  let url = bookOrbitUrl(client.baseUrl, `${path}&resultsPerProvider=20`)
  const token = await client.accessToken()
  let status = await readStream(url, token, search)
  if (status === 400) {
    // Older servers refuse unknown parameters
    url = bookOrbitUrl(client.baseUrl, path)
    status = await readStream(url, token, search)
  }
  if (status === 401) status = await readStream(url, await client.tokenAfterRejection(token), search)
  if (status === 401) fail(SIGN_IN_AGAIN)
  if (status === 403) fail('Your BookOrbit account cannot search for books.')
  if (status !== 200) fail(`BookOrbit search failed (${status}).`)
}

/** Asks whether the server already has each work, or a request for it. */
export async function checkAvailability(
  client: BookOrbitClient,
  works: readonly RequestWork[],
  media: readonly RequestMedium[],
): Promise<AvailabilityMap> {
  const availability: AvailabilityMap = {}
  const pairs = works.flatMap((work) => media.map((mediaKind) => ({ ...work, mediaKind })))
  for (const batch of chunk(pairs, AVAILABILITY_BATCH)) {
    const items = batch.map(({ lead, mediaKind }) => ({
      title: lead.title,
      mediaKind,
      author: lead.authors[0] || undefined,
      isbn13: lead.isbn13 ?? undefined,
      providerKey: lead.provider,
      providerId: lead.providerId,
    }))
    const answers = listOf(await client.json('/book-requests/availability', post({ items })))
    for (const [index, { key, mediaKind }] of batch.entries()) {
      const answer = answers[index]
      const entry = isRecord(answer) ? answer : {}
      availability[availabilityKey(key, mediaKind)] = {
        ownedBookId: idOrNull(entry.ownedBookId),
        existingRequestId: idOrNull(entry.existingRequestId),
        existingRequestStatus: isOneOf(REQUEST_STATUSES, entry.existingRequestStatus)
          ? entry.existingRequestStatus
          : null,
        alreadySubscribed: entry.alreadySubscribed === true,
      }
    }
  }
  return availability
}
