import type { BookFiles } from './files.ts'
import type { Chapter, Manifest, Resource } from './manifest.ts'
import { isPage, isPicture, mediaTypeOf } from './media-types.ts'
import { presentationOf, readMetadata } from './metadata.ts'
import { all, first, parseXml, type Tag } from './xml.ts'

type Item = Resource & { id: string; properties: string[]; fallbackId?: string; overlayId?: string }

export type PackageDocument = {
  href: string
  manifest: Omit<Manifest, 'toc'>
  /** The two kinds of contents that a book can have. */
  navigation?: string
  ncx?: string
  /** Documents that no browser shows, and what stands in the reading order for them. */
  replaced: Map<string, string>
}

function findPackage(files: BookFiles): string | undefined {
  const container = files.find('META-INF/container.xml')
  const named = container && first(parseXml(files.text(container)), 'rootfile')?.attributes['full-path']
  const href = named && files.resolve('', named)?.href
  if (href && files.sizes.has(href)) return href
  return [...files.sizes.keys()].find((path) => path.toLowerCase().endsWith('.opf'))
}

/** The cover must be a picture in fact: books name pages, missing files and empty ones. */
function pictureIn(files: BookFiles, item: Resource): string | undefined {
  if (!files.sizes.get(item.href)) return
  const start = files.start(item.href, 300)
  const text = start.toString('latin1')
  if (/^(\xff\xd8\xff|\x89PNG|GIF8|BM|RIFF....WEBP|....ftyp(avi|hei|mif))/s.test(text)) return item.href
  if (item.type === 'image/svg+xml') return item.href
  if (!isPage(item.type)) return
  const picture = first(parseXml(files.text(item.href)), 'img', 'image')?.attributes
  const target = picture && files.resolve(item.href, picture.src ?? picture.href ?? '')
  return target && files.sizes.get(target.href) ? target.href : undefined
}

function coverOf(files: BookFiles, root: Tag, items: Item[], href: string): string | undefined {
  const named = [...all(root, 'meta')].find(({ attributes }) => attributes.name === 'cover')?.attributes
    .content
  const guided = [...all(root, 'reference')].find(({ attributes }) => /^cover/i.test(attributes.type ?? ''))
  const page = guided && files.resolve(href, guided.attributes.href ?? '')?.href
  const candidates = [
    items.find(({ properties }) => properties.includes('cover-image')),
    items.find(({ id }) => id === named),
    items.find((item) => named && item.href === files.resolve(href, named)?.href),
    items.find((item) => item.href === page),
    items.find(({ type, id, href: at }) => isPicture(type) && /cover/i.test(id + at.split('/').at(-1))),
  ]
  for (const item of candidates)
    try {
      const picture = item && pictureIn(files, item)
      if (picture) return picture
    } catch {
      // a page that can't be read names no picture
    }
}

/** The chain of replacements that an item names, itself first. */
function* chainOf(item: Item | undefined, items: Map<string, Item>) {
  const seen = new Set<Item>()
  for (let next = item; next && !seen.has(next); next = items.get(next.fallbackId ?? '')) {
    seen.add(next)
    yield next
  }
}
function shownFor(item: Item, items: Map<string, Item>): Item | undefined {
  const chain = [...chainOf(item, items)]
  const page = chain.find(({ type }) => isPage(type))
  // scripts never run, so the page that does without them is the better one
  if (item.properties.includes('scripted')) return chain.slice(1).find(({ type }) => isPage(type)) ?? item
  return isPicture(item.type) ? item : (page ?? chain.find(({ type }) => isPicture(type)))
}

const words = (text = '') => text.split(/\s+/).filter(Boolean)

export function readPackage(files: BookFiles): PackageDocument {
  const href = findPackage(files)
  if (!href) throw new Error('It has no package document')
  const root = parseXml(files.text(href))
  const packageTag = first(root, 'package') ?? root
  const spine = first(packageTag, 'spine')

  const items = new Map<string, Item>()
  for (const { attributes } of all(first(packageTag, 'manifest') ?? packageTag, 'item')) {
    const target = attributes.href ? files.resolve(href, attributes.href) : null
    if (!target) continue
    const id = attributes.id ?? target.href
    items.set(id, {
      id,
      href: target.href,
      type: mediaTypeOf(target.href, attributes['media-type']),
      properties: words(attributes.properties),
      fallbackId: attributes.fallback,
      overlayId: attributes['media-overlay'],
    })
  }
  const everything = [...items.values()]
  const navigation = everything.find(({ properties }) => properties.includes('nav'))?.href
  const isNcx = ({ type }: Item) => type === 'application/x-dtbncx+xml'
  const ncx = (items.get(spine?.attributes.toc ?? '') ?? everything.find(isNcx))?.href

  const replaced = new Map<string, string>()
  const chapterOf = (item: Item, itemref: Record<string, string> = {}): Chapter => {
    const shown = shownFor(item, items) ?? item
    if (shown !== item) replaced.set(item.href, shown.href)
    const asked = words(itemref.properties).map((property) => property.replace(/^rendition:/, ''))
    const side = asked.find((property) => property.startsWith('page-spread-'))?.slice(12)
    const mediaOverlay = items.get(shown.overlayId ?? item.overlayId ?? '')?.href
    const properties: Chapter['properties'] = {
      ...presentationOf((name) => asked.find((one) => one.startsWith(name + '-'))?.slice(name.length + 1)),
      ...(side && /^(left|right|center)$/.test(side) && { page: side as 'left' }),
      ...(itemref.linear === 'no' && { linear: false as const }),
      ...(mediaOverlay && { mediaOverlay }),
    }
    return {
      href: shown.href,
      type: shown.type,
      ...(mediaOverlay && { alternate: [{ href: mediaOverlay, type: 'application/smil+xml' }] }),
      ...(Object.keys(properties).length && { properties }),
    }
  }
  let readingOrder = [...all(spine ?? packageTag, 'itemref')].flatMap(({ attributes }) => {
    const item =
      items.get(attributes.idref ?? '') ?? everything.find((one) => one.href.endsWith('/' + attributes.idref))
    return item ? [chapterOf(item, attributes)] : []
  })
  const isThere = (chapter: Resource) => files.sizes.has(chapter.href)
  if (!readingOrder.some(isThere))
    readingOrder = everything
      .filter((item) => /html/.test(item.type) && isThere(item) && item.href !== navigation)
      .map((item) => chapterOf(item))
  if (!readingOrder.some(isThere))
    readingOrder = [...files.sizes.keys()]
      .filter((path) => /\.x?html?$/i.test(path))
      .toSorted(new Intl.Collator('en', { numeric: true }).compare)
      .map((path) => ({ href: path, type: mediaTypeOf(path) }))
  if (!readingOrder.length) throw new Error('It has no chapters')

  const cover = coverOf(files, packageTag, everything, href)
  const chapters = new Set(readingOrder.map((chapter) => chapter.href))
  const resources = everything
    .filter((item) => !chapters.has(item.href) || item.href === cover || item.href === navigation)
    .map((item): Resource => {
      const rel = [
        ...(item.href === cover ? ['cover'] : []),
        ...(item.href === navigation ? ['contents'] : []),
      ]
      const foreign = /^(image|audio|video)\//.test(item.type) && !isPicture(item.type)
      const fallback = foreign && [...chainOf(item, items)].find(({ type }) => isPicture(type))?.href
      return { href: item.href, type: item.type, ...(rel.length && { rel }), ...(fallback && { fallback }) }
    })
  if (cover && !resources.some((resource) => resource.href === cover))
    resources.push({ href: cover, type: mediaTypeOf(cover), rel: ['cover'] })

  const metadata = readMetadata(packageTag, first(packageTag, 'metadata'), spine)
  const options = files.find('META-INF/com.apple.ibooks.display-options.xml')
  if (!metadata.presentation.layout && options && /fixed-layout["']\s*>\s*true/.test(files.text(options)))
    metadata.presentation.layout = 'fixed'
  return { href, manifest: { metadata, readingOrder, resources }, navigation, ncx, replaced }
}
