/*
 * Patterns for markup from outside. Their time grows with the length of the text only: none searches the whole rest for
 * an end that never comes.
 */

/** Scripts, styles, comments and document types with their content. An unclosed one extends to the end. */
const unreadable =
  /<(script|style)\b[^>]*(?:(?<=\/)>|>[\s\S]*?(?:<\/\1\s*>|$)|$)|<!--[\s\S]*?(?:-->|$)|<!doctype[^>]*(?:>|$)/gi

export const withoutCode = (markup: string, by = ''): string => markup.replace(unreadable, by)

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
