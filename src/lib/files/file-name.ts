/** Decodes the valid escapes only, as a name may hold a lone "%". */
export const decodeEscapes = (text: string): string =>
  text.replace(/(?:%[\da-f]{2})+/gi, (escapes) => {
    try {
      return decodeURIComponent(escapes)
    } catch {
      return escapes
    }
  })

/** No disk allows longer names. Each level of encoding takes another pass. */
const longestName = 500

/** Decodes a name from outside until nothing is left to decode, as other programs may decode it again. */
export function fullyDecoded(name: string): string {
  if (name.length > longestName) throw new Error('A file can’t have such a long name')
  const plain = decodeEscapes(name)
  return plain === name ? name : fullyDecoded(plain)
}

/** Whether a text from outside names one file or folder inside another. */
export const isFileName = (text: unknown): text is string =>
  typeof text === 'string' && text.length <= longestName && !/^[. ]*$|[/\\\p{Cc}]/u.test(fullyDecoded(text))
