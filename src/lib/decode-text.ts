const named = (pattern: RegExp, text: string) => pattern.exec(text)?.[1]

/** The text of a book's file, in whatever encoding it was written. */
export function decodeText(bytes: Uint8Array): string {
  const start = String.fromCharCode(...bytes.subarray(0, 1024))
  const marked = start.startsWith('\u00FE\u00FF')
    ? 'utf-16be'
    : start.startsWith('\u00FF\u00FE') && 'utf-16le'
  // a declaration that can be read like this is not in UTF-16, even if it says so
  const declared = named(/^<\?xml[^>]*encoding=["'](?!utf-?16)([\w-]+)["']/i, start)
  try {
    return new TextDecoder(marked || declared, { fatal: !marked && !declared }).decode(bytes)
  } catch {
    // only now: many a page in UTF-8 still names the encoding that it once had
    const inPage = named(/<meta[^>]+charset=["']?([\w-]+)/i, start)
    try {
      return new TextDecoder(inPage).decode(bytes)
    } catch {
      return new TextDecoder().decode(bytes)
    }
  }
}
