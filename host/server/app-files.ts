import type { IncomingMessage, ServerResponse } from 'node:http'
import send from 'send'

const policy = (origin: string) =>
  [
    "default-src 'none'",
    // Not 'self': files of books and servers are sent from this origin too
    `script-src ${origin}/_expo/ ${origin}/first-colors.js`,
    "style-src 'self' 'unsafe-inline' blob:",
    "img-src 'self' data: blob:",
    "font-src 'self' data: blob:",
    "media-src 'self' blob:",
    "connect-src 'self' blob:",
    "frame-src 'self' blob:",
    "frame-ancestors 'self'",
    "base-uri 'none'",
    "form-action 'none'",
  ].join('; ')

/** Sends a file of the built app, and its one page for every address inside the app. */
export function sendAppFile(request: IncomingMessage, response: ServerResponse, folder: string) {
  const path = request.url!.split('?')[0]!
  // Their names change with their content
  const forGood = /^\/(_expo\/static|assets)\//.test(path)
  response.setHeader('Content-Security-Policy', policy(`http://${request.headers.host}`))
  // The browser's sampling profiler slows the page's start, so it is allowed only on request
  if (process.env.LECTERN_JS_PROFILING === 'true') response.setHeader('Document-Policy', 'js-profiling')
  send(request, path, {
    root: folder,
    index: 'index.html',
    ...(forGood && { maxAge: '1y', immutable: true }),
  })
    .on('error', () => {
      // After a new build, an open page still requests old scripts: the answer must not be a page
      if (/^\/(_expo|assets)\//.test(path)) return response.writeHead(404).end()
      send(request, '/index.html', { root: folder })
        .on('error', () => response.writeHead(404).end('The app is not built: start it with npm start'))
        .pipe(response)
    })
    .pipe(response)
}
