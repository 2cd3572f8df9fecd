/** Only sound escapes: a name may hold a lone "%". */
export const decodeEscapes = (text: string): string =>
  text.replace(/(?:%[\da-f]{2})+/gi, (escapes) => {
    try {
      return decodeURIComponent(escapes)
    } catch {
      return escapes
    }
  })

/** Longer names fit on no disk, and each level of encoding takes a pass. */
const longestName = 500

/** What a name from outside says once everybody on its way to the disk has decoded it. */
export function fullyDecoded(name: string): string {
  if (name.length > longestName) throw new Error('A file can’t have such a long name')
  const plain = decodeEscapes(name)
  return plain === name ? name : fullyDecoded(plain)
}

/** Whether a text from outside names one file or folder inside another. */
export const isFileName = (text: unknown): text is string =>
  typeof text === 'string' && text.length <= longestName && !/^[. ]*$|[/\\\p{Cc}]/u.test(fullyDecoded(text))
