import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { inNetworkWords } from './network-words.ts'
import { send, type Header, type Incoming } from './outgoing.ts'
import { onPageGone } from './page-gone.ts'

/** Sent with requests to exactly these servers. */
const authorizations = new Map<string, Header[]>()
const originOf = (url: string) => new URL(url).origin
export const isAuthorized = (url: string) => authorizations.has(originOf(url))
export function authorize(url: string, headers: Header[] | null): void {
  if (headers) authorizations.set(originOf(url), headers)
  else authorizations.delete(originOf(url))
}

/** Only what the player asked for can be streamed, by a name that tells nothing: the addresses may hold tokens. */
const streams = new Map<string, string>()
const names = new Map<string, string>()
export function streamPath(url: string): string {
  const name = names.get(url) ?? randomUUID()
  names.set(url, name)
  streams.set(name, url)
  return `/stream/${name}`
}
onPageGone(() => {
  streams.clear()
  names.clear()
})

const patience = 20_000
/** A server that has gone quiet may never say so: a computer that slept finds its connections dead. */
async function inTime<T>(work: Promise<T>, connection: AbortController): Promise<T> {
  const timer = setTimeout(
    () => connection.abort(Object.assign(new Error('The server is silent'), { code: 'ETIMEDOUT' })),
    patience,
  )
  return work.finally(() => clearTimeout(timer))
}

const passedOn =
  /^(accept-ranges|content-(encoding|length|range|type)|etag|last-modified|cache-control|expires)$/

/**
 * Some servers send the whole file, whatever part of it is asked for. A browser would play it from its start alone, so
 * it gets the part, and what comes before is left out here: `skipped` bytes.
 */
function asAsked(answer: Incoming, { range = '', 'if-range': version }: IncomingMessage['headers']) {
  const from = Number(/^bytes=(\d+)-$/.exec(range)?.[1] ?? Number.NaN)
  const size = Number(answer.headers.find(([name]) => name === 'content-length')?.[1] ?? 0)
  if (answer.status !== 200 || version || !(from < size)) return { ...answer, skipped: 0 }
  const others = answer.headers.filter(([name]) => !/^(content-length|accept-ranges)$/.test(name))
  const headers: Header[] = [
    ...others,
    ['accept-ranges', 'bytes'],
    ['content-length', String(size - from)],
    ['content-range', `bytes ${from}-${size - 1}/${size}`],
  ]
  return { ...answer, status: 206, headers, skipped: from }
}

/** Hands a part of a server's file on while it arrives. An answer that breaks off here breaks off there too. */
export async function sendStream(request: IncomingMessage, response: ServerResponse) {
  const url = streams.get(request.url!.slice('/stream/'.length))
  if (!url) return void response.writeHead(404).end()
  const connection = new AbortController()
  response.on('close', () => connection.abort())
  const asked = ['range', 'if-range'].flatMap((name): Header[] => {
    const value = request.headers[name]
    return typeof value === 'string' ? [[name, value]] : []
  })
  const headers: Header[] = [
    ...(authorizations.get(originOf(url)) ?? []),
    ['accept-encoding', 'identity'],
    ...asked,
  ]
  try {
    const answer = await inTime(send({ url, headers, signal: connection.signal }), connection)
    const { status, headers: said, skipped } = asAsked(answer, request.headers)
    response.writeHead(status, said.filter(([name]) => passedOn.test(name)).flat())
    const body = answer.body[Symbol.asyncIterator]()
    for (let left = skipped; ;) {
      const { done, value } = (await inTime(body.next(), connection)) as IteratorResult<Buffer, undefined>
      if (done) return void response.end()
      const part = value.subarray(left)
      left = Math.max(0, left - value.length)
      if (part.length && !response.write(part)) await once(response, 'drain', { signal: connection.signal })
    }
  } catch (error) {
    if (response.headersSent) response.destroy()
    else response.writeHead(502).end(inNetworkWords(error).message)
  }
}
