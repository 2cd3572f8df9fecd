import { listOf } from '#app/lib/json/loose-json.ts'
import { type BookOrbitClient, post } from '#app/services/bookorbit/client.ts'
import { findOrbitCopy } from '#app/services/bookorbit/library/queries.ts'
import { bookOrbitClient } from '#app/services/bookorbit/session.ts'
import { idOrNull, record } from '#app/services/bookorbit/validators.ts'
import { type BookOrbitRequest, parseRequest } from './request.ts'
import type { MediumChoice, RequestCandidate } from './works.ts'

type Work = {
  lead: Pick<RequestCandidate, 'title' | 'authors'> & Partial<RequestCandidate>
  sources: readonly RequestCandidate[]
}
/** `joined` means that the server added the user to somebody else's request. */
export type SubmitResult = { requests: BookOrbitRequest[]; joined: boolean }

const cut = (text: string | null | undefined, length: number) => text?.slice(0, length) || undefined

/** Returns the request's body. Texts are cut to the server's limits, because it refuses the whole request otherwise. */
function workBody({ lead, sources }: Work) {
  const { seriesIndex, publishedYear, coverUrl } = lead
  return {
    title: lead.title.slice(0, 500),
    subtitle: cut(lead.subtitle, 500),
    authors: lead.authors.length ? lead.authors.slice(0, 50).map((name) => name.slice(0, 255)) : undefined,
    seriesName: cut(lead.seriesName, 500),
    seriesIndex: (seriesIndex ?? -1) >= 0 ? seriesIndex : undefined,
    isbn10: cut(lead.isbn10, 20),
    isbn13: cut(lead.isbn13, 20),
    publishedYear: publishedYear && publishedYear <= 9999 ? publishedYear : undefined,
    language: cut(lead.language, 20),
    coverUrl: coverUrl && coverUrl.length <= 2048 ? coverUrl : undefined,
    providerKey: cut(lead.provider, 50),
    providerId: cut(lead.providerId, 255),
    metadataSources: sources.slice(0, 20).map(({ provider, providerId, isbn10, isbn13 }) => ({
      providerKey: cut(provider, 50),
      providerId: cut(providerId, 255),
      providerLabel: cut(provider, 100),
      isbn10,
      isbn13,
    })),
  }
}

function resultOf(...answers: unknown[]): SubmitResult {
  const submitted = answers.map(record)
  return {
    requests: submitted.map(({ request }) => parseRequest(request)),
    joined: submitted.some(({ subscribed }) => subscribed === true),
  }
}

export async function submitRequest(
  client: BookOrbitClient,
  work: Work,
  choice: MediumChoice,
  targetBookId?: number,
): Promise<SubmitResult> {
  if (choice !== 'both')
    return resultOf(
      await client.json('/book-requests', post({ ...workBody(work), mediaKind: choice, targetBookId })),
    )
  const pair = record(
    await client.json('/book-requests/pairs', post({ ...workBody(work), ebook: {}, audiobook: {} })),
  )
  return resultOf(pair.ebook, pair.audiobook)
}

/** Requests the format that a library book lacks. A server that supports it adds the format to the same book. */
export async function requestMissingFormat({
  serverUuid,
  copyBookUuid,
  kind,
  ...lead
}: {
  serverUuid: string
  copyBookUuid: string
  kind: 'ebook' | 'audiobook'
  title: string
  authors: string[]
  isbn13: string | null
}): Promise<SubmitResult> {
  const client = await bookOrbitClient(serverUuid)
  const { features } = record(await client.json('/app-info'))
  const copy = listOf(features).includes('book-request-pairs') ? await findOrbitCopy(copyBookUuid) : null
  return submitRequest(client, { lead, sources: [] }, kind, idOrNull(copy?.remoteId) ?? undefined)
}
