import { decode, encode, type Return, type Returned } from './wire.ts'

/** In milliseconds. Whoever listens there must answer by then. */
const PATIENCE_MS = 5000

const bytesOf = (text: string) => new TextEncoder().encode(text)
async function proofOf(key: string, question: string): Promise<string> {
  const kind = { name: 'HMAC', hash: 'SHA-256' }
  const imported = await crypto.subtle.importKey('raw', bytesOf(key), kind, false, ['sign'])
  const signed = await crypto.subtle.sign('HMAC', imported, bytesOf(question))
  return btoa(String.fromCharCode(...new Uint8Array(signed)))
}

/**
 * Looks for the host after the connection was lost, and asks how to go on. Returns null when it doesn't answer. Any other
 * program that listens in its place can't prove that it knows the key, so it gets nothing. The proof is for this address:
 * such a program could ask the host at another one.
 */
export async function findHost(question: Return): Promise<(Returned & { socket: WebSocket }) | null> {
  const nonce = crypto.randomUUID()
  const proof = await proofOf(question.returnKey, `${location.host} ${nonce}`)
  const socket = new WebSocket(`ws://${location.host}/?return=${nonce}`, 'host.v1')
  socket.binaryType = 'arraybuffer'
  const timer = setTimeout(() => socket.close(), PATIENCE_MS)
  const nextMessage = () =>
    new Promise<string | null>((done) => {
      socket.addEventListener('message', ({ data }: MessageEvent<string>) => done(data), { once: true })
      for (const event of ['close', 'error']) socket.addEventListener(event, () => done(null), { once: true })
    })
  try {
    if ((await nextMessage()) !== proof) {
      socket.close()
      return null
    }
    socket.send(encode(question))
    const answer = await nextMessage()
    return answer === null ? null : { ...(decode(answer) as Returned), socket }
  } finally {
    clearTimeout(timer)
  }
}
