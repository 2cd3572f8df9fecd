import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { closeSync, createReadStream, openSync, rmSync, writeSync } from 'node:fs'
import { Agent, createServer, get } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { compare, timed, type Area } from './measure.ts'

const megabyte = 1 << 20

export const transfers: Area = async function* ({ host, page, mediaAddress }) {
  const source = join(host.data, 'cache/source')
  const file = openSync(source, 'w')
  for (let written = 0; written < 1024; written++) writeSync(file, Buffer.alloc(megabyte, written))
  closeSync(file)
  const server = createServer((_, response) => {
    response.setHeader('content-length', 1024 * megabyte)
    createReadStream(source, { highWaterMark: megabyte }).pipe(response)
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const from = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
  const to = (name: string) => join(host.data, 'documents', name)
  yield compare(
    '1 GB downloaded to a file',
    1.5,
    {
      measured: () =>
        page.evaluate(([url, uri]) => app.timed(() => app.downloadAsync(url, uri)), [
          from,
          `file://${to('ours')}`,
        ] as const),
      yardstick: () => timed(() => once(spawn('curl', ['-s', '-o', to('curl'), from]), 'exit')),
    },
    { rounds: 3 },
  )
  server.closeAllConnections()
  server.close()

  const agent = new Agent({ keepAlive: true, maxSockets: 1 })
  const address = host.origin + mediaAddress(`file://${to('ours')}`)
  const read = (first: number, size: number) =>
    new Promise<void>((done, fail) => {
      const range = `bytes=${first}-${first + size - 1}`
      get(address, { agent, headers: { range } }, (response) => {
        let length = 0
        response.on('data', (part: Buffer) => (length += part.length))
        response.on('end', () => (length === size ? done() : fail(new Error(`${length} bytes came`))))
      }).on('error', fail)
    })
  yield compare('500 MB read in ranges of 1 MB', 2, {
    measured: () =>
      timed(async () => {
        for (let at = 0; at < 500; at++) await read(at * megabyte, megabyte)
      }),
    yardstick: () => timed(() => read(0, 500 * megabyte)),
  })
  agent.destroy()
  for (const path of [source, to('ours'), to('curl')]) rmSync(path, { force: true })
}
