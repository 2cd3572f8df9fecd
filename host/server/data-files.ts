import type { IncomingMessage, ServerResponse } from 'node:http'
import { basename, dirname } from 'node:path'
import { noop } from 'es-toolkit/function'
import send from 'send'
import { sendExactAudio } from '../audio/exact-audio.ts'
import { pathToRead } from '../files/paths.ts'
import { untilUnpacked } from '../imports/unpack-later.ts'

/** Sends a file of the library, or the requested part of it. `path` is raw, or encoded once or twice. */
export async function sendDataFile(request: IncomingMessage, response: ServerResponse, path: string) {
  // If that fails, the file is answered as missing
  await untilUnpacked(path)?.catch(noop)
  const file = pathToRead(path.startsWith('/content:') ? path.slice(1) : 'file://' + path)
  response.setHeader('X-Content-Type-Options', 'nosniff')
  if (request.url!.endsWith('?exact') && (await sendExactAudio(request, response, file).catch(() => false)))
    return
  // `send` decodes the name again
  const name = encodeURIComponent(basename(file))
  send(request, name, { root: dirname(file), dotfiles: 'allow', cacheControl: false })
    .on('error', ({ status }: { status: number }) => response.writeHead(status).end())
    .pipe(response)
}
