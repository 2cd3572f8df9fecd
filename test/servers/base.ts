import { createHash, randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http'
import { buffer } from 'node:stream/consumers'
import { setTimeout as delay } from 'node:timers/promises'

/* The basis of all test servers: an HTTP server on 127.0.0.1 that can produce errors on demand. */

export type TestRequest = {
  method: string
  path: string
  query: URLSearchParams
  /** The decoded values of the route's `:name` and `*name` segments. */
  params: Record<string, string>
  headers: IncomingHttpHeaders
  body: Buffer
  /** Parses the body as JSON. */
  json: <Body>() => Body
  /** The token in the header `Authorization: Bearer`. */
  bearer: string | undefined
}
export type Reply = { status?: number; headers?: Record<string, string>; body?: string | Uint8Array }
type Handler = (request: TestRequest) => Reply | Promise<Reply>

export const json = (value: unknown, status = 200): Reply => ({
  status,
  headers: { 'content-type': 'application/json' },
  body: JSON.stringify(value),
})
export const redirect = (location: string): Reply => ({ status: 302, headers: { location } })

/** Returns the parts of a multipart form in order, each with its name, content type and bytes. */
export function formParts({ body, headers }: TestRequest) {
  const boundary = /boundary="?([^";]+)/.exec(headers['content-type'] ?? '')?.[1]
  return body
    .toString('latin1')
    .split(`--${boundary}`)
    .flatMap((part) => {
      const [, head = '', content = ''] = /^\r\n(.*?)\r\n\r\n(.*)\r\n$/s.exec(part) ?? []
      const name = /\bname="([^"]*)"/.exec(head)?.[1]
      const type = /content-type: (\S+)/i.exec(head)?.[1]
      return name ? [{ name, type, bytes: Buffer.from(content, 'latin1') }] : []
    })
}

const etags = new WeakMap<Uint8Array, string>()
/** Serves bytes like a file server, with `Range`, `If-Range` and an ETag. */
export function file(
  { headers: asked }: TestRequest,
  bytes: Uint8Array,
  type = 'application/octet-stream',
): Reply {
  const etag = etags.get(bytes) ?? `"${createHash('md5').update(bytes).digest('hex')}"`
  etags.set(bytes, etag)
  const headers = { 'content-type': type, 'accept-ranges': 'bytes', etag }
  const [, from, to] = /^bytes=(\d*)-(\d*)$/.exec(asked.range ?? '') ?? []
  if ((!from && !to) || (asked['if-range'] ?? etag) !== etag) return { headers, body: bytes }
  const start = from ? Number(from) : Math.max(0, bytes.length - Number(to))
  const end = from && to ? Math.min(Number(to), bytes.length - 1) : bytes.length - 1
  if (start > end) return { status: 416, headers: { 'content-range': `bytes */${bytes.length}` } }
  return {
    status: 206,
    headers: { ...headers, 'content-range': `bytes ${start}-${end}/${bytes.length}` },
    body: bytes.subarray(start, end + 1),
  }
}

export type Fault = {
  /** How many requests fail. All by default. */
  times?: number
  /** How many requests succeed first. */
  skip?: number
  /** Delays the answer by this time, or until the promise settles. */
  delayMs?: number
  until?: Promise<unknown>
  /** Sends the body at this speed. */
  bytesPerSecond?: number
  /** Closes the connection after this many bytes of the body; with 0, before any answer. */
  cutAfter?: number
  /** Sends this many bytes of the body, then nothing more, without closing the connection. */
  stallAfter?: number
  /** Answers a request for a range with the whole file. */
  ignoreRange?: boolean
  /** Sends the date of a clock that is this far ahead. */
  clockAheadMs?: number
  /** Sends this instead of the route's answer. */
  reply?: Reply
}
/** An answer that proxies and captive portals really send. */
export const SIGN_IN_PAGE: Reply = {
  headers: { 'content-type': 'text/html' },
  body: '<!doctype html><title>Sign in</title><form><input name="password"></form>',
}

/**
 * Matches patterns such as "GET /books/:id" or "/files/*path". Without a method, any method matches. HEAD uses the
 * route of GET.
 */
function matcher(pattern: string) {
  const [path = '', method] = pattern.split(' ').toReversed()
  const source = RegExp(
    `^${path
      .replaceAll('.', '\\.')
      .replace(/\/:(\w+)/g, '/(?<$1>[^/]+)')
      .replace(/\*(\w+)/, '(?<$1>.*)')}$`,
  )
  return (request: Pick<TestRequest, 'method' | 'path'>) => {
    const fits = !method || method === request.method || (method === 'GET' && request.method === 'HEAD')
    const match = fits ? source.exec(request.path) : null
    return (
      match &&
      Object.fromEntries(
        Object.entries(match.groups ?? {}).map(([name, value]) => [name, decodeURIComponent(value)]),
      )
    )
  }
}

async function send(response: ServerResponse, { status = 200, headers, body = '' }: Reply, fault: Fault) {
  if (fault.cutAfter === 0) return void response.destroy()
  const bytes = typeof body === 'string' ? Buffer.from(body) : body
  const length = headers?.['transfer-encoding'] ? {} : { 'content-length': bytes.length }
  // Node's own header has the real time, also while a test sets the clock
  const date = new Date(Date.now() + (fault.clockAheadMs ?? 0)).toUTCString()
  response.writeHead(status, { ...length, date, ...headers })
  const sent = bytes.subarray(0, fault.cutAfter ?? fault.stallAfter)
  const step = fault.bytesPerSecond ? Math.ceil(fault.bytesPerSecond / 20) : sent.length
  response.flushHeaders()
  for (let at = 0; at < sent.length && !response.destroyed; at += step) {
    await new Promise((written) => response.write(sent.subarray(at, at + step), written))
    if (fault.bytesPerSecond) await delay(50)
  }
  if (sent.length === bytes.length) response.end()
  else if (fault.cutAfter) response.socket?.end()
}

/** Starts a server with these routes, such as `{ 'GET /books/:id': ({ params }) => json(…) }`. Stop it after the test. */
export async function startTestServer(table: Record<string, Handler> = {}) {
  const routes = Object.entries(table).map(([pattern, handler]) => ({ match: matcher(pattern), handler }))
  const mounts: {
    prefix: string
    handle: (request: IncomingMessage, response: ServerResponse) => unknown
  }[] = []
  const faults = new Set<Fault & { match: ReturnType<typeof matcher>; left: number; skip: number }>()
  const requests: TestRequest[] = []

  function route(request: TestRequest): Reply | Promise<Reply> {
    for (const { match, handler } of routes) {
      const params = match(request)
      if (params) return handler({ ...request, params })
    }
    return json({ message: 'Not found' }, 404)
  }

  async function answer(incoming: IncomingMessage, response: ServerResponse) {
    const { pathname: path, searchParams: query } = new URL(incoming.url ?? '/', 'http://localhost')
    const mount = mounts.find(({ prefix }) => path.startsWith(prefix))
    const body = mount ? Buffer.alloc(0) : await buffer(incoming)
    const { method = 'GET', headers } = incoming
    const bearer = /^Bearer (.+)$/.exec(headers.authorization ?? '')?.[1]
    const request: TestRequest = {
      method,
      path,
      query,
      params: {},
      headers,
      body,
      bearer,
      json: () => JSON.parse(body.toString()),
    }
    requests.push(request)

    const fault = [...faults].find((each) => each.match(request) && each.skip-- <= 0)
    if (fault && --fault.left <= 0) faults.delete(fault)
    if (fault?.delayMs) await delay(fault.delayMs)
    await fault?.until
    if (mount && !fault?.reply && fault?.cutAfter !== 0) {
      await mount.handle(incoming, response)
      return
    }
    const asked = fault?.ignoreRange ? { ...request, headers: { ...headers, range: undefined } } : request
    await send(response, fault?.reply ?? (await route(asked)), fault ?? {})
  }

  const http = createServer((incoming, response) => {
    answer(incoming, response).catch((error: unknown) => {
      if (!response.headersSent) response.writeHead(500)
      response.end(String(error))
    })
  })
  await once(http.listen(0, '127.0.0.1'), 'listening')
  const address = http.address()
  const port = typeof address === 'object' && address ? address.port : 0

  return {
    url: `http://127.0.0.1:${port}`,
    requests,
    /** Returns the requests so far that match a route pattern. */
    received: (pattern: string): TestRequest[] => requests.filter(matcher(pattern)),
    /** Adds a route, which takes precedence over earlier ones. */
    route(pattern: string, handler: Handler): void {
      routes.unshift({ match: matcher(pattern), handler })
    },
    /** Passes all requests below a path to a Node handler, such as an upload server. */
    mount(prefix: string, handle: (typeof mounts)[number]['handle']): void {
      mounts.push({ prefix, handle })
    },
    /** Makes requests that match a route pattern fail. Returns a function that ends this. */
    fail(pattern: string, fault: Fault): () => void {
      const entry = { skip: 0, ...fault, match: matcher(pattern), left: fault.times ?? Infinity }
      faults.add(entry)
      return () => void faults.delete(entry)
    },
    clearFaults: (): void => faults.clear(),
    /** Closes all connections and refuses new ones. The server's state is kept. */
    async stop(): Promise<void> {
      const closed = new Promise((resolve) => http.close(resolve))
      http.closeAllConnections()
      await closed
    },
    /** Starts the server again at the same address, after `stop`. */
    async start(): Promise<void> {
      await once(http.listen(port, '127.0.0.1'), 'listening')
    },
  }
}

/** The tokens that a server has issued and still accepts. */
export function createTokens(prefix = 'token') {
  const valid = new Set<string>()
  return {
    issue(token = `${prefix}-${randomUUID()}`): string {
      valid.add(token)
      return token
    },
    accepts: (token: string | null | undefined): boolean => !!token && valid.has(token),
    /** Expires one token, or all of them. */
    expire(token?: string): void {
      if (token) valid.delete(token)
      else valid.clear()
    },
  }
}
