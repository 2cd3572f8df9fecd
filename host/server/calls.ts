import type { WebSocket } from 'ws'
import {
  type Confirmation,
  decode,
  encode,
  type Encoded,
  isConfirmation,
  isJsonOnly,
} from '#app/platform/bridge/wire.ts'
import { EncodedAnswer } from '../encoded-answer.ts'
import { onEvent } from '../events.ts'
import { failure } from '../failure.ts'
import { perform } from '../services.ts'

export const encoded = (value: unknown) => (value instanceof EncodedAnswer ? value.encoded : encode(value))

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
export const largeAnswer = (address: string) => largeAnswers.get(address)

export type Channel = ReturnType<typeof openChannel>

/**
 * Answers the calls of one page and sends it the events. When its connection was cut and made again, both sides send what
 * the other hasn't received: so no call is lost, and none is performed twice.
 */
export function openChannel() {
  let socket: WebSocket | undefined
  let callsReceived = 0
  /** What was sent, until the page confirms that it has arrived. */
  const unconfirmed: { message: Encoded; binary: boolean }[] = []
  let confirmed = 0
  const notFetched = new Set<string>()
  let closed = false

  function send(message: Encoded, binary = typeof message !== 'string') {
    if (closed) return
    unconfirmed.push({ message, binary })
    socket?.send(message, { binary })
  }
  const stopEvents = onEvent((event, record) => send(encode([event, null, record])))

  function confirm([, received, fetched]: Confirmation) {
    unconfirmed.splice(0, received - confirmed)
    confirmed = received
    if (fetched && notFetched.delete(fetched)) largeAnswers.delete(fetched)
  }
  async function answer(message: Encoded) {
    callsReceived++
    const answered = await answerCall(message)
    const isText = typeof answered === 'string' || isJsonOnly(answered)
    if (closed) return
    if (answered.length < largeAnswerBytes) return send(answered, !isText)
    const address = `/answer/${++lastLargeAnswer}`
    largeAnswers.set(address, typeof answered === 'string' ? Buffer.from(answered) : answered)
    notFetched.add(address)
    send(encode(['large', null, { address, hasBytes: !isText }]))
  }

  return {
    /** `received` is the number of messages that the page has received. Returns the number of its calls that arrived here. */
    connect(to: WebSocket, received = 0): number {
      socket = to
      confirm([0, received])
      to.on('message', (data: Buffer<ArrayBuffer>, hasBytes) => {
        // The page sends again what a former connection still brings
        if (socket !== to) return
        const message = hasBytes ? data : data.toString()
        if (isConfirmation(message)) confirm(decode(message) as Confirmation)
        else void answer(message)
      })
      return callsReceived
    },
    /** Sends again what has been lost with the former connection. */
    repeat() {
      for (const { message, binary } of unconfirmed) socket!.send(message, { binary })
    },
    close() {
      closed = true
      stopEvents()
      for (const address of notFetched) largeAnswers.delete(address)
    },
  }
}
