import { setTimeout as sleep } from 'node:timers/promises'
import { plainBytes } from '../files/plain-bytes.ts'

export type Part = { bytes: Uint8Array; more: boolean }

const partBytes = 1 << 20
const maxWaitMs = 20

/**
 * Returns a body part by part as it arrives: short ones whole, long ones in large parts, and slow ones, such as event
 * streams, at once. The first part may be empty, so that the headers needn't wait.
 */
export function readParts(body: AsyncIterable<Buffer>) {
  const source = body[Symbol.asyncIterator]()
  let pending: Promise<IteratorResult<Buffer, unknown>> | undefined
  return async function next(first = false): Promise<Part> {
    const taken: Buffer[] = []
    let size = 0
    let pause: Promise<undefined> | undefined
    while (size < partBytes) {
      if (!pending) {
        pending = source.next()
        // A failure while no read is waiting would be an unhandled rejection
        pending.catch(() => {})
      }
      const waits = !first && size === 0
      const arrived = await (waits ? pending : Promise.race([pending, (pause ??= sleep(maxWaitMs))]))
      if (!arrived) break
      pending = undefined
      if (arrived.done) return { bytes: plainBytes(Buffer.concat(taken)), more: false }
      taken.push(arrived.value)
      size += arrived.value.length
    }
    return { bytes: plainBytes(Buffer.concat(taken)), more: true }
  }
}
