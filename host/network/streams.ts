import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { onPageGone } from '../page-gone.ts'
import { withIdleTimeout, chunksWithIdleTimeout } from './idle-timeout.ts'
import { readableNetworkError } from './network-errors.ts'
import { headerOf, send, type Header, type Incoming } from './outgoing.ts'

/** Sent with requests to exactly these servers. */
const authorizations = new Map<string, Header[]>()
const originOf = (url: string) => new URL(url).origin
export const isAuthorized = (url: string) => authorizations.has(originOf(url))
export const authorizationOf = (url: string): Header[] => authorizations.get(originOf(url)) ?? []
export function authorize(url: string, headers: Header[] | null): void {
  if (headers) authorizations.set(originOf(url), headers)
  else authorizations.delete(originOf(url))
}

/**
 * By a random name, the addresses that the player may stream. They may hold tokens, so the page's audio elements only
 * get the names.
 */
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

const forwardedHeaders =
  /^(accept-ranges|content-(encoding|length|range|type)|etag|last-modified|cache-control|expires)$/

/**
 * Some servers send the whole file when a part is requested, which a browser would play from its start. This turns such
 * an answer into the requested part: `skipped` bytes are left out in front.
 */
function asRequestedRange(answer: Incoming, { range = '', 'if-range': version }: IncomingMessage['headers']) {
  const from = Number(/^bytes=(\d+)-$/.exec(range)?.[1] ?? Number.NaN)
  const size = Number(headerOf(answer, 'content-length') ?? 0)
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

/** Passes a part of a server's file on while it arrives. When the server's answer breaks off, this one does too. */
export async function sendStream(request: IncomingMessage, response: ServerResponse) {
  const url = streams.get(request.url!.slice('/stream/'.length))
  if (!url) return void response.writeHead(404).end()
  const connection = new AbortController()
  response.on('close', () => connection.abort())
  const rangeHeaders = ['range', 'if-range'].flatMap((name): Header[] => {
    const value = request.headers[name]
    return typeof value === 'string' ? [[name, value]] : []
  })
  const headers: Header[] = [...authorizationOf(url), ['accept-encoding', 'identity'], ...rangeHeaders]
  try {
    const answer = await withIdleTimeout(send({ url, headers, signal: connection.signal }), connection)
    const { status, headers: sentHeaders, skipped } = asRequestedRange(answer, request.headers)
    response.writeHead(status, sentHeaders.filter(([name]) => forwardedHeaders.test(name)).flat())
    let left = skipped
    for await (const value of chunksWithIdleTimeout(answer.body, connection)) {
      const part = value.subarray(left)
      left = Math.max(0, left - value.length)
      if (part.length && !response.write(part)) await once(response, 'drain', { signal: connection.signal })
    }
    response.end()
  } catch (error) {
    if (response.headersSent) response.destroy()
    else response.writeHead(502).end(readableNetworkError(error).message)
  }
}
