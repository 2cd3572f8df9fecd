/**
 * JSON has no bytes. Text that holds some begins with "b" and carries them as {"$bytes": base64};
 * everything else is plain JSON, so that ordinary answers need no slow reviver.
 */
type Tagged = { $bytes: string }

const slowly = {
  toText: (bytes: Uint8Array) => btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join('')),
  toBytes: (text: string) => Uint8Array.from(atob(text), (one) => one.charCodeAt(0)),
}
// the host has buffers, and browsers their own way unless they are older than 2025
const toText = (bytes: Uint8Array): string =>
  typeof Buffer === 'undefined'
    ? (bytes.toBase64?.() ?? slowly.toText(bytes))
    : Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString('base64')
const toBytes = (text: string): Uint8Array =>
  typeof Buffer === 'undefined'
    ? (Uint8Array.fromBase64?.(text) ?? slowly.toBytes(text))
    : new Uint8Array(Buffer.from(text, 'base64'))
const isTagged = (value: unknown): value is Tagged =>
  typeof value === 'object' && value !== null && typeof (value as Tagged).$bytes === 'string'

export function encode(value: unknown): string {
  let marked = ''
  const text = JSON.stringify(value ?? null, function (this: Record<string, unknown>, key, given: unknown) {
    // Node's buffers turn themselves into records before they get here
    const original = this[key]
    if (!(original instanceof Uint8Array)) return given
    marked = 'b'
    return { $bytes: toText(original) }
  })
  return marked + text
}

export function decode(text: string): unknown {
  if (text[0] !== 'b') return JSON.parse(text)
  return JSON.parse(text.slice(1), (_, value: unknown) => (isTagged(value) ? toBytes(value.$bytes) : value))
}
