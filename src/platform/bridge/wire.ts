/**
 * JSON, as a text or in UTF-8. With bytes in it: the length of the JSON, the JSON, and then the bytes, whose places the
 * JSON names.
 */
export type Encoded = string | Uint8Array<ArrayBuffer>

/** The code with which the host closes the socket of a page when another one takes over. */
export const TAKEN_OVER_CODE = 4001

/**
 * The page confirms how many messages it has received, and that it has fetched a large answer. The numbers of calls begin
 * with 1.
 */
export type Confirmation = [0, received: number, fetched?: string]
export const isConfirmation = (message: Encoded): boolean =>
  typeof message === 'string' && message.startsWith('[0,')

/** What a page whose connection was cut sends to find its host again. */
export type Return = {
  returnKey: string
  visit: number
  /** How many messages it has received, or null when its calls have failed, so that it must load again. */
  received: number | null
  /** Where it goes on if it must load again. */
  place: string
  /** Whether the user wants it to replace another page that is open. */
  takesOver?: boolean
}
/**
 * "resumed": the connection goes on. "enter": the page must load again, at this address. "wait": a browser is just opening
 * another page. "taken": another page is open.
 */
export type Returned =
  | { state: 'resumed'; callsReceived: number }
  | { state: 'enter'; address: string }
  | { state: 'wait' | 'taken' }

type ByteRange = [from: number, length: number]
type Separated = { $bytes: ByteRange } | { $text: ByteRange }

/** Three times as fast as the encoder's other way in a browser. */
function bytesOf(text: string) {
  const room = new Uint8Array(text.length * 3)
  return room.subarray(0, new TextEncoder().encodeInto(text, room).written)
}

export function encode(value: unknown, longestText = Infinity): Encoded {
  const parts: Uint8Array[] = []
  let size = 0
  function placeOf(part: Uint8Array): ByteRange {
    parts.push(part)
    size += part.length
    return [size - part.length, part.length]
  }
  const text = JSON.stringify(value ?? null, function (this: Record<string, unknown>, key, given: unknown) {
    // Node's buffers have a `toJSON`, which has replaced them before this function is called
    const original = this[key]
    if (original instanceof Uint8Array) return { $bytes: placeOf(original) } satisfies Separated
    if (typeof given === 'string' && given.length > longestText && given.isWellFormed())
      return { $text: placeOf(bytesOf(given)) } satisfies Separated
    return given
  })
  if (!parts.length) return text
  const json = new TextEncoder().encode(text)
  const message = new Uint8Array(4 + json.length + size)
  new DataView(message.buffer).setUint32(0, json.length)
  let at = 4
  for (const part of [json, ...parts]) {
    message.set(part, at)
    at += part.length
  }
  return message
}

/** Encodes a call of the page. Browsers send long texts ten times as fast as bytes. */
export const encodeCall = (call: unknown): Encoded => encode(call, 10_000)

/** Whether the message is only JSON. Otherwise it begins with a length, and no length is so large. */
export const isJsonOnly = (message: Uint8Array): boolean => message[0] === '['.charCodeAt(0)

const textOf = (bytes: Uint8Array) => new TextDecoder('utf-8', { ignoreBOM: true }).decode(bytes)
export function decode(message: Encoded): unknown {
  if (typeof message === 'string') return JSON.parse(message)
  if (isJsonOnly(message)) return JSON.parse(textOf(message))
  const start = 4 + new DataView(message.buffer, message.byteOffset).getUint32(0)
  const at = ([from, length]: ByteRange) => message.subarray(start + from, start + from + length)
  return JSON.parse(
    textOf(message.subarray(4, start)),
    (_, value: Partial<Record<string, ByteRange>> | null) => {
      if (Array.isArray(value?.$bytes)) return new Uint8Array(at(value.$bytes))
      return Array.isArray(value?.$text) ? textOf(at(value.$text)) : value
    },
  )
}
