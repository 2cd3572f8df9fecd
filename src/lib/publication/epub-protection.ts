import { extensionOf } from '#app/lib/files/file-extensions.ts'

/** The copy protection of a book. */
export type Protection = 'drm-adobe' | 'drm-lcp' | 'drm-apple' | 'drm'

/** What the META-INF folder of an unpacked EPUB contains. */
export type ExtractedEpubFacts = {
  hasContainer: boolean
  encryptionXml: string | null
  hasRightsXml: boolean
  hasLcpLicense: boolean
  hasSinfXml: boolean
}

const fontObfuscations = new Set(['http://www.idpf.org/2008/embedding', 'http://ns.adobe.com/pdf/enc#RC'])
const fontExtensions = new Set<string | null>(['.ttf', '.otf', '.woff', '.woff2'])
const entryBegin = /<(?:[\w.-]+:)?EncryptedData\b.*/s
const entryEnd = /<\/(?:[\w.-]+:)?EncryptedData\s*>/
const encryptedEntries = (xml: string) =>
  xml
    .split(entryEnd)
    .slice(0, -1)
    .flatMap((part) => entryBegin.exec(part)?.[0] ?? [])
const attributeIn = (xml: string, element: string, name: string) =>
  new RegExp(String.raw`<(?:[\w.-]+:)?${element}\b[^<>]*?\s${name}\s*=\s*(["'])(.*?)\1`, 's').exec(xml)?.[2]

/** Obfuscated or encrypted fonts don't lock a book. */
export const lockedEntryCount = (encryptionXml: string): number =>
  encryptedEntries(encryptionXml).filter(
    (entry) =>
      !fontObfuscations.has(attributeIn(entry, 'EncryptionMethod', 'Algorithm')?.trim() ?? '') &&
      !fontExtensions.has(extensionOf(attributeIn(entry, 'CipherReference', 'URI'))),
  ).length

export function epubProtection({ encryptionXml, ...facts }: ExtractedEpubFacts): Protection | null {
  if (facts.hasLcpLicense) return 'drm-lcp'
  if (facts.hasSinfXml) return 'drm-apple'
  if (!encryptionXml || !lockedEntryCount(encryptionXml)) return null
  if (encryptionXml.includes('readium.org/2014/01/lcp')) return 'drm-lcp'
  return facts.hasRightsXml || encryptionXml.includes('ns.adobe.com/adept') ? 'drm-adobe' : 'drm'
}
