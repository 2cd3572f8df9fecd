import type { IncomingMessage, ServerResponse } from 'node:http'
import type { Encoded } from '#app/platform/bridge/wire.ts'
import { facts } from '../facts.ts'
import { receiveFile, receiveSlice } from '../files/inbox.ts'
import { keepPicked } from '../files/picked-files.ts'
import { sendStream } from '../network/streams.ts'
import { sendAppFile } from './app-files.ts'
import { answerCall, encoded, largeAnswer } from './calls.ts'
import { enter } from './current-page.ts'
import { sendDataFile } from './data-files.ts'
import { forwardRequest } from './development.ts'
import type { Guard } from './guard.ts'
import type { Launcher } from './launcher.ts'

async function bodyOf(request: IncomingMessage) {
  let all = ''
  for await (const part of request.setEncoding('utf8')) all += part
  return all
}

/** Answers the requests of browsers. `app` is the folder of the built app, or the address of its development server. */
export function requestHandler(guard: Guard, launcher: Launcher, app: string) {
  const developing = app.startsWith('http:')

  /** What the app's page asks by POST: sessions, calls, links and uploads. Returns nothing for other addresses. */
  async function answerPage(request: IncomingMessage): Promise<[status: number, body?: Encoded] | undefined> {
    const { url = '/', headers } = request
    const takesOver = headers['x-take-over'] === 'yes'
    if (url === '/open' && guard.isOwnPage(request))
      return [await launcher.openBeside(await bodyOf(request), takesOver)]
    const [, upload, file = '', sliceFrom, wholeSize] =
      /^\/(picked|inbox)\/([^?]+)(?:\?from=(\d+)&size=(\d+))?$/.exec(url) ?? []
    if (!upload && !['/session', '/call', '/link'].includes(url)) return undefined
    if (!guard.isOwnPage(request)) return [403, 'Only the page of Lectern Voduro may ask this']
    if (!guard.hasKey(request))
      return [403, 'This key is wrong, or was used before. Open the app with npm start']
    if (url === '/call') return [200, await answerCall(await bodyOf(request))]
    if (url === '/link') return [200, launcher.follow(await bodyOf(request))]
    const [name, size] = [decodeURIComponent(file), Number(headers['content-length'])]
    if (upload === 'picked') return [200, await keepPicked(name, size, request)]
    if (upload && sliceFrom)
      return [200, await receiveSlice(name, Number(sliceFrom), Number(wholeSize), request)]
    if (upload) return [200, await receiveFile(name, size, request)]
    const visit = await enter(String(headers['x-tab']), takesOver)
    if (visit === null) return [409, 'The app is open in another window']
    return [
      200,
      encoded({
        visit,
        keys: guard.keys,
        returnKey: guard.returnKey,
        facts: facts(developing ? undefined : app),
      }),
    ]
  }

  return async function answer(request: IncomingMessage, response: ServerResponse) {
    const end = (status: number, body?: string | Uint8Array) => void response.writeHead(status).end(body)
    const { method, url = '/', headers } = request
    if (!guard.isOwnHost(request)) return end(421, 'Open Lectern Voduro at the address that it prints')
    response.setHeader('Referrer-Policy', 'no-referrer')
    response.setHeader('Cross-Origin-Resource-Policy', 'same-origin')
    if (launcher.answerLaunch(request, response)) return
    const answered = method === 'POST' ? await answerPage(request) : undefined
    if (answered) {
      response.setHeader('Cache-Control', 'no-store')
      return end(...answered)
    }
    if (url.startsWith('/answer/')) {
      const waiting = guard.hasKey(request) ? largeAnswer(url) : undefined
      if (!waiting) return end(403, 'There is no such answer for this key')
      response.setHeader('Cache-Control', 'no-store')
      return end(200, waiting)
    }
    // Opened as a page of its own, a book's chapter or what a server sends would otherwise run beside our keys
    if (/^\/(m|stream)\//.test(url)) {
      if (/script|worker|worklet|xslt/.test(String(headers['sec-fetch-dest'])))
        return end(403, 'Files of books and servers never run')
      response.setHeader('Content-Security-Policy', "sandbox; default-src 'none'; style-src 'unsafe-inline'")
    }
    if (url.startsWith('/m/')) {
      const path = guard.pathWithKey(request)
      if (path === null) return end(403, 'This key opens no files')
      return sendDataFile(request, response, path)
    }
    if (url.startsWith('/stream/')) return sendStream(request, response)
    if (developing) return forwardRequest(request, response, app)
    if (method !== 'GET' && method !== 'HEAD') return end(405)
    sendAppFile(request, response, app)
  }
}
