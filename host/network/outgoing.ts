import { STATUS_CODES } from 'node:http'
import { getCACertificates, setDefaultCACertificates } from 'node:tls'
import { request, type Dispatcher, type FormData } from 'undici'
import { guardedDispatcher, isTypedAddress, mayLeadHome, needsGuard, openDispatcher } from './home-network.ts'
import { sendWithLogin } from './refused-logins.ts'

export type Header = [name: string, value: string]
export type Outgoing = {
  url: string
  method?: string
  headers: readonly Header[]
  body?: Uint8Array | FormData
  redirect?: 'follow' | 'error' | 'manual'
  signal: AbortSignal
  /**
   * The address of the document that names this one, if the user didn't give it. "" stands for any. Then the request can't
   * reach strange devices in the home network.
   */
  namedBy?: string
}
export type Incoming = {
  status: number
  statusText: string
  /** Headers of the same name are listed one by one. */
  headers: Header[]
  /** The final address, after all redirects. */
  url: string
  redirected: boolean
  body: Dispatcher.ResponseData['body']
}

export const headerOf = ({ headers }: Pick<Incoming, 'headers'>, wanted: string) =>
  headers.find(([name]) => name === wanted)?.[1]

let trustsSystem = false
/** People who run a server at home often have its certificate in their system's list. */
function trustSystemCertificates() {
  if (trustsSystem) return
  trustsSystem = true
  setDefaultCACertificates([...getCACertificates('default'), ...getCACertificates('system')])
}

/** Headers of the connection itself, which the caller can't set. */
const connectionHeaders =
  /^(connection|content-length|expect|keep-alive|te|trailer|transfer-encoding|upgrade)$/i
/** Headers that may follow a redirect to another server. Any other one may hold a token. */
const headersForAnyServer =
  /^(accept|accept-encoding|accept-language|content-type|if-range|range|user-agent)$/i

const isLogin = (name: string) => name.toLowerCase() === 'authorization'

const defaults: Header[] = [
  ['accept', '*/*'],
  ['accept-encoding', 'gzip, deflate, br'],
  ['user-agent', 'LecternVoduro'],
]

/** Thrown when a request with a body is redirected to another server: like the headers, the body may hold a secret. */
export class OtherServerError extends Error {
  constructor(origin: string) {
    super(`Network request failed: this address leads to ${origin}. Use that one if it is yours`)
  }
}

/** Sends a request without cookies or a cache, and returns the answer, whatever its status. */
export async function send({
  url,
  method = 'GET',
  headers,
  body,
  redirect,
  signal,
  namedBy,
}: Outgoing): Promise<Incoming> {
  const named = new Set(headers.map(([name]) => name.toLowerCase()))
  let sentHeaders = [
    ...headers.filter(([name]) => !connectionHeaders.test(name)),
    ...defaults.filter(([name]) => !named.has(name)),
  ]
  const isTyped = namedBy !== undefined && isTypedAddress(url, namedBy)
  for (let hops = 0; ; hops++) {
    if (url.startsWith('https:')) trustSystemCertificates()
    const sendTo = url
    const login = sentHeaders.find(([name]) => isLogin(name))?.[1]
    const answer = await sendWithLogin(url, login, (withLogin) =>
      request(sendTo, {
        method,
        headers: sentHeaders.filter(([name]) => withLogin || !isLogin(name)).flat(),
        body,
        signal,
        dispatcher: needsGuard(sendTo, namedBy) ? guardedDispatcher : openDispatcher,
      }),
    )
    const { location } = answer.headers
    const isRedirect = [301, 302, 303, 307, 308].includes(answer.statusCode) && typeof location === 'string'
    if (!isRedirect || redirect === 'manual')
      return {
        status: answer.statusCode,
        statusText: answer.statusText || (STATUS_CODES[answer.statusCode] ?? ''),
        headers: Object.entries(answer.headers).flatMap(([name, value]) =>
          [value ?? []].flat().map((one): Header => [name, one]),
        ),
        url,
        redirected: hops > 0,
        body: answer.body,
      }
    await answer.body.dump()
    if (redirect === 'error' || hops === 20) throw new Error('This redirect is not followed')
    const next = new URL(location, url)
    const becomesGet =
      answer.statusCode === 303 ? method !== 'HEAD' : answer.statusCode < 303 && method === 'POST'
    if (becomesGet) {
      method = 'GET'
      body = undefined
      sentHeaders = sentHeaders.filter(([name]) => !/^content-/i.test(name))
    }
    if (next.origin !== new URL(url).origin) {
      if (!(await mayLeadHome(url, next.href, isTyped))) namedBy ??= url
      // The body may hold a login
      if (body) throw new OtherServerError(next.origin)
      sentHeaders = sentHeaders.filter(([name]) => headersForAnyServer.test(name))
    }
    url = next.href
  }
}
