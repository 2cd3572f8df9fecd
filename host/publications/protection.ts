import type { BookFiles } from './files.ts'
import { all, first, parseXml } from './xml.ts'

/** These only veil fonts, and every reader can lift them. */
const veils = ['http://www.idpf.org/2008/embedding', 'http://ns.adobe.com/pdf/enc#RC']
/** Some books were unlocked and still bring the list of what was encrypted. */
const markupStart = /^(\xff\xfe|\xfe\xff|(\xef\xbb\xbf)?\s*<[!?a-z])/i

/** The pages of the book that are encrypted for one shop's reader. */
export function protectedPages(files: BookFiles, pages: string[]): Set<string> {
  const list = files.find('META-INF/encryption.xml')
  if (!list) return new Set()
  try {
    const encrypted = [...all(parseXml(files.text(list)), 'EncryptedData')]
      .filter((entry) => !veils.includes(first(entry, 'EncryptionMethod')?.attributes.Algorithm ?? ''))
      .map((entry) => files.resolve('', first(entry, 'CipherReference')?.attributes.URI ?? '')?.href)
    const named = new Set(encrypted)
    return new Set(
      pages.filter(
        (page) =>
          named.has(page) &&
          files.sizes.has(page) &&
          !markupStart.test(files.start(page, 64).toString('latin1')),
      ),
    )
  } catch {
    // a list that can't be read locks nothing
    return new Set()
  }
}
