import { all, type Tag } from './xml.ts'

/** The vocabularies that are read, by their usual prefixes. */
const known: Record<string, RegExp> = {
  rendition: /vocab\/rendition/,
  media: /vocab\/overlays/,
  dcterms: /purl\.org\/dc\/terms/,
}

/**
 * Restores the usual prefixes in the properties. A book may define other ones, or use a usual prefix for another
 * vocabulary.
 */
export function restoreWellKnownNames(packageTag: Tag): void {
  const names = new Map<string, string>()
  for (const [, name = '', address = ''] of (packageTag.attributes.prefix ?? '').matchAll(
    /(?<![^\s:])([^\s:]+):\s*(\S+)/g,
  )) {
    const wellKnown = Object.keys(known).find((one) => known[one]!.test(address))
    // Some books contain the address of a draft
    const isOther = !wellKnown && name in known && !address.includes('idpf.org')
    if (wellKnown || isOther) names.set(name, wellKnown ?? `other-${name}`)
  }
  if (!names.size) return
  for (const { attributes } of all(packageTag, 'meta', 'item', 'itemref'))
    for (const key of ['property', 'properties'])
      if (attributes[key])
        attributes[key] = attributes[key].replace(
          /(?<![^\s:])[^\s:]+(?=:)/g,
          (name) => names.get(name) ?? name,
        )
}
