import type { BookFiles } from './files.ts'
import type { Resource } from './manifest.ts'
import { isPage, isPicture, mediaTypeOf } from './media-types.ts'
import { all, type Tag } from './xml.ts'

/** A file as the package lists it. */
export type Item = Resource & { id: string; properties: string[]; fallbackId?: string; overlayId?: string }
export type Items = Map<string, Item>

export const words = (text = '') => text.split(/\s+/).filter(Boolean)

export function readItems(files: BookFiles, packageHref: string, list: Tag): Items {
  const items: Items = new Map()
  const listed = new Map<string, Item>()
  for (const { attributes } of all(list, 'item')) {
    const target = attributes.href ? files.resolve(packageHref, attributes.href) : null
    if (!target) continue
    const id = attributes.id ?? target.href
    // Some books also list the sections of their files, and may name only those in the spine
    const file = target.fragment ? listed.get(target.href) : undefined
    const item = file ?? {
      id,
      href: target.href,
      type: mediaTypeOf(target.href, attributes['media-type']),
      properties: words(attributes.properties),
      fallbackId: attributes.fallback,
      overlayId: attributes['media-overlay'],
    }
    items.set(id, item)
    listed.set(target.href, item)
  }
  return items
}

/** Returns the item and its fallbacks, one after another. */
function chainOf(item: Item, items: Items): Item[] {
  const chain = new Set<Item>()
  for (let next: Item | undefined = item; next && !chain.has(next); next = items.get(next.fallbackId ?? ''))
    chain.add(next)
  return [...chain]
}

/** Returns what to show instead of an item that browsers can't show, or the item itself. */
export function shownFor(item: Item, items: Items): Item {
  const chain = chainOf(item, items)
  // Scripts never run, so a page without them is better
  if (item.properties.includes('scripted')) return chain.slice(1).find(({ type }) => isPage(type)) ?? item
  if (isPage(item.type) || isPicture(item.type)) return item
  return chain.find(({ type }) => isPage(type)) ?? chain.find(({ type }) => isPicture(type)) ?? item
}
/** Returns the picture to show for a file whose format browsers may not support. */
export function pictureFor(item: Item, items: Items): Item | undefined {
  const isForeign = /^(image|audio|video)\//.test(item.type) && !isPicture(item.type)
  return isForeign ? chainOf(item, items).find(({ type }) => isPicture(type)) : undefined
}
