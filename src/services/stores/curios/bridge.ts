import { attempt } from 'es-toolkit/util'
import { isRecord } from '#app/lib/json/is-record.ts'
import { isAllowedDataPath, isCuriosPage } from './addresses.ts'

/** Status 0 means that the request failed inside the page. */
export type BridgeReply = { status: number; text: string }
export type FetchText = (path: string) => Promise<BridgeReply>

const TIMEOUT_MS = 30_000

const requestScript = (id: number, path: string) => `(() => {
  const post = (status, text) => ReactNativeWebView.postMessage(JSON.stringify({ lecternCurios: ${id}, status, text }))
  Promise.resolve()
    .then(() => fetch(${JSON.stringify(path)}, { credentials: 'include' }))
    .then(async (response) => post(response.status, await response.text()))
    .catch(() => post(0, ''))
})(); true`

/** Sends requests inside the store's page, so that its cookies are used and the app never has a credential. */
export function createCuriosBridge(inject: (script: string) => Promise<unknown>) {
  const pending = new Map<number, PromiseWithResolvers<BridgeReply>>()
  let lastId = 0

  const fetchText: FetchText = async (path) => {
    if (!isAllowedDataPath(path)) throw new Error('Not a Curios library route')
    const id = ++lastId
    const request = Promise.withResolvers<BridgeReply>()
    pending.set(id, request)
    const timer = setTimeout(() => request.reject(new Error('Curios took too long to answer')), TIMEOUT_MS)
    inject(requestScript(id, path)).catch(request.reject)
    return request.promise.finally(() => {
      clearTimeout(timer)
      pending.delete(id)
    })
  }

  /** Returns true when the message answered a pending request. */
  function handleMessage({ data, url }: { data: string; url: string }): boolean {
    const [, message] = attempt((): unknown => JSON.parse(data))
    if (!isCuriosPage(url) || !isRecord(message)) return false
    const { lecternCurios: id, status, text } = message
    const request = typeof id === 'number' ? pending.get(id) : undefined
    if (!request || typeof status !== 'number') return false
    request.resolve({ status, text: typeof text === 'string' ? text : '' })
    return true
  }

  function failAll(): void {
    for (const { reject } of pending.values()) reject(new Error('Curios web view closed'))
  }
  return { fetchText, handleMessage, failAll }
}
