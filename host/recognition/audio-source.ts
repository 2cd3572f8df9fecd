import { buffer } from 'node:stream/consumers'
import type { RangeReader } from '../audio/range-reader.ts'
import { withIdleTimeout } from '../network/idle-timeout.ts'
import { readableNetworkError } from '../network/network-errors.ts'
import { type Header, headerOf, send } from '../network/outgoing.ts'
import { recognitionError } from './recognition-error.ts'

/** `duration` in seconds, as the server gives it. */
export type AudioStream = { url: string; headers: Header[]; duration: number }
/** A track's file, on the device or on a server. */
export type AudioSource = { path: string } | AudioStream

const NO_NETWORK = /^(ENETUNREACH|ENETDOWN|ENOTFOUND|EAI_AGAIN)$/

async function fetchRange(url: string, headers: Header[], start: number, length: number) {
  const connection = new AbortController()
  const rangeHeaders: Header[] = [
    ...headers,
    ['accept-encoding', 'identity'],
    ['range', `bytes=${start}-${start + length - 1}`],
  ]
  try {
    const answer = await withIdleTimeout(
      send({ url, headers: rangeHeaders, signal: connection.signal }),
      connection,
    )
    const size = Number(/\/(\d+)$/.exec(headerOf(answer, 'content-range') ?? '')?.[1])
    if (answer.status === 206 && size)
      return { size, bytes: await withIdleTimeout(buffer(answer.body), connection) }
    connection.abort()
    answer.body.on('error', () => {}).destroy()
    if (answer.status === 416) throw recognitionError('LR_STREAM_TRUNCATED')
    // This server ignores the range and sends the whole file
    if (answer.status < 300) throw recognitionError('LR_STREAM_UNFETCHABLE')
    throw recognitionError([404, 410].includes(answer.status) ? 'LR_STREAM_GONE' : 'LR_STREAM_HTTP')
  } catch (error) {
    const { code = '' } = error as NodeJS.ErrnoException
    if (code.startsWith('LR_')) throw error
    throw NO_NETWORK.test(code) ? recognitionError('LR_STREAM_NETWORK', error) : readableNetworkError(error)
  }
}

/** Reads parts of a file on a server. Rejects with an "LR_STREAM_…" code. */
export async function streamReader(url: string, headers: Header[]): Promise<RangeReader> {
  const { size } = await fetchRange(url, headers, 0, 16)
  return {
    size,
    async read(start, length) {
      const wanted = Math.min(length, size - start)
      if (wanted <= 0) return Buffer.alloc(0)
      const { bytes } = await fetchRange(url, headers, start, wanted)
      if (bytes.length < wanted) throw recognitionError('LR_STREAM_TRUNCATED')
      return bytes
    },
  }
}
