import type { WebSocket } from 'ws'
import { decode, encode, type Encoded, isJsonOnly } from '#app/platform/bridge/wire.ts'
import { EncodedAnswer } from '../encoded-answer.ts'
import { onEvent } from '../events.ts'
import { perform } from '../services.ts'

export const encoded = (value: unknown) => (value instanceof EncodedAnswer ? value.encoded : encode(value))
export function failure(error: unknown): { message: string; code?: string } {
  if (!(error instanceof Error)) return { message: String(error) }
  const { message, code } = error as NodeJS.ErrnoException
  return { message, code }
}

type Call = [id: number, service: string, name: string, given: unknown[]]

/** Runs a call of the page. Returns [id, null, answer] or [id, failure]. */
export async function answerCall(message: Encoded): Promise<Encoded> {
  const [id, service, name, given] = decode(message) as Call
  try {
    const answer = await perform(service, name, given)
    if (!(answer instanceof EncodedAnswer)) return encode([id, null, answer])
    const ready = answer.encoded
    if (typeof ready === 'string') return `[${id},null,${ready}]`
    if (isJsonOnly(ready)) return Buffer.concat([Buffer.from(`[${id},null,`), ready, Buffer.from(']')])
    return encode([id, null, decode(ready)])
  } catch (error) {
    return encode([id, failure(error)])
  }
}

/** Large answers, which the page fetches by HTTP so that small ones needn't wait behind them. */
const largeAnswers = new Map<string, Uint8Array>()
/** In bytes. Smaller answers arrive twice as fast over the socket. */
const largeAnswerBytes = 1_000_000
let lastLargeAnswer = 0
export function takeLargeAnswer(address: string) {
  const answer = largeAnswers.get(address)
  largeAnswers.delete(address)
  return answer
}

export function answerCalls(socket: WebSocket) {
  const stop = onEvent((event, record) => socket.send(encode([event, null, record])))
  const notFetched = new Set<string>()
  socket.on('close', () => {
    stop()
    for (const address of notFetched) largeAnswers.delete(address)
  })
  socket.on('message', async (data: Buffer<ArrayBuffer>, hasBytes) => {
    const answer = await answerCall(hasBytes ? data : data.toString())
    if (socket.readyState !== socket.OPEN) return
    const isText = typeof answer === 'string' || isJsonOnly(answer)
    if (answer.length < largeAnswerBytes) return socket.send(answer, { binary: !isText })
    const address = `/answer/${++lastLargeAnswer}`
    largeAnswers.set(address, typeof answer === 'string' ? Buffer.from(answer) : answer)
    notFetched.add(address)
    socket.send(encode(['large', null, { address, hasBytes: !isText }]))
  })
}
