/*
 * For markup that others wrote. However a text is made, the time that these take grows with its length alone: no pattern
 * looks through the whole rest for an end that never comes.
 */

/** Scripts, styles, comments and document types with what they hold. One that is never closed runs to the end. */
const unreadable =
  /<(script|style)\b[^>]*(?:(?<=\/)>|>[\s\S]*?(?:<\/\1\s*>|$)|$)|<!--[\s\S]*?(?:-->|$)|<!doctype[^>]*(?:>|$)/gi

export const withoutCode = (markup: string, by = ''): string => markup.replace(unreadable, by)

/** Parts a text after its last tag: before it every "<" has its ">". */
export function splitAfterTags(markup: string): [tagged: string, rest: string] {
  const end = markup.lastIndexOf('>') + 1
  return [markup.slice(0, end), markup.slice(end)]
}

/** `tag` ends with ">". */
export function replaceTags(markup: string, tag: RegExp, by: string): string {
  const [tagged, rest] = splitAfterTags(markup)
  return tagged.replace(tag, by) + rest
}
