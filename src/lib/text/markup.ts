/*
 * Patterns for markup from outside. Their time grows with the length of the text only: none searches the whole rest for
 * an end that never comes.
 */

/** Scripts, styles, comments and document types with their content. An unclosed one extends to the end. */
const unreadable =
  /<(script|style)\b[^>]*(?:(?<=\/)>|>[\s\S]*?(?:<\/\1\s*>|$)|$)|<!--[\s\S]*?(?:-->|$)|<!doctype[^>]*(?:>|$)/gi

export const withoutCode = (markup: string, by = ''): string => markup.replace(unreadable, by)

const NAMED_CHARACTERS = {
  amp: '&',
  lt: '<',
  gt: '>',
  quot: '"',
  apos: "'",
  nbsp: '\u00A0',
  hellip: '…',
  mdash: '—',
  ndash: '–',
  lsquo: '‘',
  rsquo: '’',
  ldquo: '“',
  rdquo: '”',
}
const LAST_CODE_POINT = 0x10ffff

/**
 * Replaces references such as "&amp;" and "&#8212;" by their characters, once: "&amp;lt;" becomes "&lt;". Unknown names
 * stay. `own` are other characters for some names.
 */
export function decodeReferences(text: string, own: Record<string, string> = {}): string {
  if (!text.includes('&')) return text
  const named = new Map(Object.entries({ ...NAMED_CHARACTERS, ...own }))
  return text.replace(/&(?:#x([\da-f]+)|#(\d+)|([a-z]+));/gi, (reference, hex, decimal, name) => {
    if (name) return named.get(name.toLowerCase()) ?? reference
    const code = hex ? parseInt(hex, 16) : Number(decimal)
    return code <= LAST_CODE_POINT ? String.fromCodePoint(code) : reference
  })
}

/** For texts of servers, which are often escaped twice. */
export const decodeTwiceEscaped = (text: string): string =>
  decodeReferences(text.replaceAll('&amp;', '&'), { nbsp: ' ' })

/** Splits a text after its last tag. In the first part, every "<" has its ">". */
export function splitAfterTags(markup: string): [tagged: string, rest: string] {
  const end = markup.lastIndexOf('>') + 1
  return [markup.slice(0, end), markup.slice(end)]
}

/** `tag` ends with ">". */
export function replaceTags(markup: string, tag: RegExp, by: string): string {
  const [tagged, rest] = splitAfterTags(markup)
  return tagged.replace(tag, by) + rest
}
