import { followLink, forgiving } from '#app/lib/publication/hrefs.ts'
import { decodeText } from '#app/lib/text/decode-text.ts'
import { fileAddress } from '#app/platform/bridge/device.ts'
import type { OpenPublication } from '#host/publications/manifest.ts'

export type BookFiles = ReturnType<typeof bookFiles>

/** Font obfuscation: the first bytes of some books' fonts are mixed with a key made from the book's identifier. */
async function obfuscatedFonts({ packageHref }: OpenPublication, text: (href: string) => Promise<string>) {
  const parse = async (href: string) => new DOMParser().parseFromString(await text(href), 'application/xml')
  const [listed, book] = await Promise.all([parse('META-INF/encryption.xml'), parse(packageHref)])
  const all = (from: Document | Element, name: string) => [...from.getElementsByTagNameNS('*', name)]
  const identifiers = all(book, 'identifier')
  const named = book.documentElement.getAttribute('unique-identifier')
  const identifier = (identifiers.find(({ id }) => id === named) ?? identifiers[0])?.textContent ?? ''
  const uuid = identifiers.map((one) => /[\da-f-]{36}/i.exec(one.textContent)?.[0]).find(Boolean)
  const hashed = new TextEncoder().encode(identifier.replace(/[ \t\r\n]/g, ''))
  const algorithms: Record<string, { length: number; key: Uint8Array }> = {
    'http://www.idpf.org/2008/embedding': {
      length: 1040,
      key: new Uint8Array(await crypto.subtle.digest('SHA-1', hashed)),
    },
    'http://ns.adobe.com/pdf/enc#RC': {
      length: 1024,
      key: Uint8Array.from((uuid ?? '').replaceAll('-', '').match(/../g) ?? [], (pair) => parseInt(pair, 16)),
    },
  }
  return new Map(
    all(listed, 'EncryptedData').flatMap((entry) => {
      const algorithm = algorithms[all(entry, 'EncryptionMethod')[0]?.getAttribute('Algorithm') ?? '']
      const file = followLink('', all(entry, 'CipherReference')[0]?.getAttribute('URI') ?? '')?.href
      return algorithm?.key.length && file ? [[forgiving(file), algorithm] as const] : []
    }),
  )
}

/** The files of an unpacked book, by their path in its folder. Only existing files are requested. */
export function bookFiles(book: OpenPublication) {
  const known = new Map(Object.keys(book.files).map((href) => [forgiving(href), href]))
  const find = (href: string) => (href in book.files ? href : known.get(forgiving(href)))

  const address = (href: string) =>
    fileAddress(book.folder + (find(href) ?? href).split('/').map(encodeURIComponent).join('/'))
  async function bytes(href: string): Promise<Blob> {
    if (find(href) === undefined) throw new Error(`The book has no file ${href}`)
    // A new edition has the same address, and the browser would use its cached copy of the old one for days
    const answer = await fetch(address(href), { cache: 'no-cache' })
    if (!answer.ok) throw new Error(`${href} could not be read: ${answer.status}`)
    return answer.blob()
  }
  const text = async (href: string) => decodeText(new Uint8Array(await (await bytes(href)).arrayBuffer()))
  const obfuscated =
    'META-INF/encryption.xml' in book.files
      ? obfuscatedFonts(book, text).catch(() => new Map<string, never>())
      : undefined

  return {
    find,
    /** Adds files that were written while the book is open, such as a narration that is being recorded. */
    add(hrefs: readonly string[]) {
      for (const href of hrefs) known.set(forgiving(href), href)
    },
    /** Returns the address at which the app can show the file. The book's own pages can't access it. */
    address,
    text,
    size: (href: string) => book.files[find(href) ?? ''] ?? 0,
    async blob(href: string): Promise<Blob> {
      const [blob, algorithms] = await Promise.all([bytes(href), obfuscated])
      const algorithm = algorithms?.get(forgiving(href))
      if (!algorithm) return blob
      const start = new Uint8Array(await blob.slice(0, algorithm.length).arrayBuffer())
      return new Blob([
        start.map((byte, at) => byte ^ algorithm.key[at % algorithm.key.length]!),
        blob.slice(algorithm.length),
      ])
    },
  }
}
