import { all, type Tag } from './xml.ts'

/** The vocabularies that we read, by the names under which everybody knows them. */
const known: Record<string, RegExp> = {
  rendition: /vocab\/rendition/,
  media: /vocab\/overlays/,
  dcterms: /purl\.org\/dc\/terms/,
}

/** A book may give a vocabulary a name of its own, or a well-known name to another. Properties have the well-known names afterwards. */
export function restoreWellKnownNames(packageTag: Tag): void {
  const names = new Map<string, string>()
  for (const [, name = '', address = ''] of (packageTag.attributes.prefix ?? '').matchAll(
    /(?<![^\s:])([^\s:]+):\s*(\S+)/g,
  )) {
    const wellKnown = Object.keys(known).find((one) => known[one]!.test(address))
    // some books have the address of a draft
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
