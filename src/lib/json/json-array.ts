/**
 * Parses a JSON array piece by piece as it arrives: megabytes parsed at once would hold up the screen.
 * Throws a `SyntaxError` for anything else, also for an array that breaks off.
 */
export async function readJsonArray(body: ReadableStream<Uint8Array>): Promise<unknown[]> {
  const reader = body.getReader()
  const decoder = new TextDecoder()
  const pieces: unknown[][] = []
  const scan = { depth: 0, inString: false, escaped: false }
  let unparsed = ''

  /** The index of the last comma between two items of the array itself, or -1. */
  function lastSeparator(text: string): number {
    let { depth, inString, escaped } = scan
    let found = -1
    for (let at = 0; at < text.length; at++) {
      const character = text[at]
      if (escaped) escaped = false
      else if (character === '"') inString = !inString
      else if (inString) escaped = character === '\\'
      else if (character === '[' || character === '{') depth++
      else if (character === ']' || character === '}') depth--
      else if (character === ',' && depth === 1) found = at
    }
    Object.assign(scan, { depth, inString, escaped })
    return found
  }

  for (let part = await reader.read(); !part.done; part = await reader.read()) {
    const text = decoder.decode(part.value, { stream: true })
    const separator = lastSeparator(text)
    if (separator < 0) unparsed += text
    else {
      pieces.push(JSON.parse(`${unparsed}${text.slice(0, separator)}]`))
      unparsed = `[${text.slice(separator + 1)}`
    }
  }
  const last: unknown = JSON.parse(unparsed)
  if (!Array.isArray(last)) throw new SyntaxError('This is not a JSON array')
  return [...pieces, last].flat()
}
