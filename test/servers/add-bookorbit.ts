import { bookOrbitClient } from '#app/services/bookorbit/session.ts'
import { addSignedInServer } from './add-server.ts'
import { type BookOrbitPeer, ORBIT_PASSWORD } from './bookorbit.ts'

/** Adds a BookOrbit test server to the open library and signs in. */
export async function addBookOrbitServer(peer: BookOrbitPeer) {
  const { uuid: serverUuid } = await addSignedInServer(peer, { provider: 'bookorbit_manual', name: 'Orbit' })
  const client = await bookOrbitClient(serverUuid)
  await client.login('reader', ORBIT_PASSWORD)
  return { serverUuid, client }
}
