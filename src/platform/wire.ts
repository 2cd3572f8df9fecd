/**
 * JSON has no bytes. Text that holds some begins with "b" and carries them as {"$bytes": base64};
 * everything else is plain JSON, so that ordinary answers need no slow reviver.
 */
type Tagged = { $bytes: string }

const base64 = (bytes: Uint8Array): string => {
  let text = ''
  for (let at = 0; at < bytes.length; at += 0x8000)
    text += String.fromCharCode(...bytes.subarray(at, at + 0x8000))
  return btoa(text)
}
const isTagged = (value: unknown): value is Tagged =>
  typeof value === 'object' && value !== null && typeof (value as Tagged).$bytes === 'string'

export function encode(value: unknown): string {
  let marked = ''
  const text = JSON.stringify(value ?? null, function (this: Record<string, unknown>, key, given: unknown) {
    // Node's buffers turn themselves into records before they get here
    const original = this[key]
    if (!(original instanceof Uint8Array)) return given
    marked = 'b'
    return { $bytes: base64(original) }
  })
  return marked + text
}

export function decode(text: string): unknown {
  if (text[0] !== 'b') return JSON.parse(text)
  return JSON.parse(text.slice(1), (_, value: unknown) =>
    isTagged(value) ? Uint8Array.from(atob(value.$bytes), (c) => c.charCodeAt(0)) : value,
  )
}
