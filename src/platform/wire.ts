/** Plain JSON; or, when there are bytes in it, the length of the JSON, the JSON, and the bytes whose places it names. */
export type Encoded = string | Uint8Array<ArrayBuffer>

type Place = { $bytes: [from: number, length: number] }
const isPlace = (value: unknown): value is Place =>
  typeof value === 'object' && value !== null && Array.isArray((value as Place).$bytes)

export function encode(value: unknown): Encoded {
  const parts: Uint8Array[] = []
  let size = 0
  const text = JSON.stringify(value ?? null, function (this: Record<string, unknown>, key, given: unknown) {
    // Node's buffers turn themselves into records before they get here
    const original = this[key]
    if (!(original instanceof Uint8Array)) return given
    parts.push(original)
    size += original.length
    return { $bytes: [size - original.length, original.length] } satisfies Place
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

export function decode(message: Encoded): unknown {
  if (typeof message === 'string') return JSON.parse(message)
  const start = 4 + new DataView(message.buffer, message.byteOffset).getUint32(0)
  const bytesAt = ([from, length]: Place['$bytes']) =>
    new Uint8Array(message.subarray(start + from, start + from + length))
  return JSON.parse(new TextDecoder().decode(message.subarray(4, start)), (_, value: unknown) =>
    isPlace(value) ? bytesAt(value.$bytes) : value,
  )
}
