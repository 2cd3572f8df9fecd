/**
 * Returns the name of a book's file. Several files are named after chapters, which the search for linked copies would
 * take for the title of another book: of these, only the type is returned, such as ".mp3".
 */
export function sourceFilenameOf(paths: readonly (string | null | undefined)[]): string | null {
  // A server on Windows uses backslashes
  const names = paths.flatMap((path) => path?.split(/[/\\]/).at(-1) || [])
  const name = names[0] ?? null
  return names.length > 1 ? (/\.[^.]+$/.exec(name!)?.[0] ?? null) : name
}
