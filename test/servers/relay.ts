import { once } from 'node:events'
import { connect, createServer, type Socket } from 'node:net'

/** Starts a second address of a test server, which can be switched off while the server runs. */
export async function startRelay(target: string) {
  const sockets = new Set<Socket>()
  const state = { isUp: true }
  const relay = createServer((client) => {
    if (!state.isUp) return void client.destroy()
    const server = connect(Number(new URL(target).port), '127.0.0.1')
    client.pipe(server).pipe(client)
    for (const socket of [client, server]) {
      sockets.add(socket)
      socket.on('error', () => {})
      socket.on('close', () => [client, server].forEach((end) => sockets.delete(end) && end.destroy()))
    }
  })
  await once(relay.listen(0, '127.0.0.1').unref(), 'listening')
  const address = relay.address()
  return {
    url: `http://127.0.0.1:${typeof address === 'object' && address?.port}`,
    setUp(isUp: boolean): void {
      state.isUp = isUp
      if (!isUp) for (const socket of sockets) socket.destroy()
    },
  }
}
