const named = (pattern: RegExp, text: string) => pattern.exec(text)?.[1]

/** The text of a file, in whatever encoding it was written. `stated` is the one that a server names. */
export function decodeText(bytes: Uint8Array, stated?: string): string {
  const start = String.fromCharCode(...bytes.subarray(0, 1024))
  const marked = start.startsWith('\u00FE\u00FF')
    ? 'utf-16be'
    : start.startsWith('\u00FF\u00FE') && 'utf-16le'
  // A declaration that can be read as ASCII isn't in UTF-16, whatever it says
  // Servers name UTF-8 for all their files
  const declared =
    named(/^<\?xml[^>]*encoding=["'](?!utf-?16)([\w-]+)["']/i, start) ??
    (/^utf-?8$/i.test(stated ?? '') ? '' : stated)
  try {
    return new TextDecoder(marked || declared, { fatal: !marked && !declared }).decode(bytes)
  } catch {
    // Checked last, because many pages in UTF-8 still name their former encoding
    const inPage = named(/<meta[^>]+charset=["']?([\w-]+)/i, start)
    try {
      return new TextDecoder(inPage).decode(bytes)
    } catch {
      return new TextDecoder().decode(bytes)
    }
  }
}
