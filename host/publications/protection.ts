import type { BookFiles } from './files.ts'
import { all, first, parseXml } from './xml.ts'

/** Methods that only obfuscate fonts, which every reader can undo. */
const fontObfuscations = ['http://www.idpf.org/2008/embedding', 'http://ns.adobe.com/pdf/enc#RC']
/** The start of an unencrypted page. Some decrypted books still contain the list of what was encrypted. */
const markupStart = /^(\xff\xfe|\xfe\xff|(\xef\xbb\xbf)?\s*<[!?a-z])/i

/** Returns the pages that a shop has encrypted. */
export function protectedPages(files: BookFiles, pages: string[]): Set<string> {
  const list = files.find('META-INF/encryption.xml')
  if (!list) return new Set()
  try {
    const encrypted = [...all(parseXml(files.text(list)), 'EncryptedData')]
      .filter(
        (entry) => !fontObfuscations.includes(first(entry, 'EncryptionMethod')?.attributes.Algorithm ?? ''),
      )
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
    // An unreadable list is ignored
    return new Set()
  }
}
