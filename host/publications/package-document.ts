import type { Contents } from './contents.ts'
import { findCover } from './cover.ts'
import type { BookFiles } from './files.ts'
import { withGeneratedOverlays } from './generated-overlays.ts'
import type { Chapter, Manifest, Resource } from './manifest.ts'
import { mediaTypeOf } from './media-types.ts'
import { presentationOf, readMetadata } from './metadata.ts'
import { type Item, type Items, pictureFor, readItems, shownFor, words } from './package-items.ts'
import { protectedPages } from './protection.ts'
import { restoreWellKnownNames } from './vocabularies.ts'
import { all, first, parseXml, type Tag } from './xml.ts'

export type PackageDocument = {
  href: string
  manifest: Omit<Manifest, keyof Contents>
  /** Pictures that the package document lacks. EPUB 3 forbids to show them; older books rely on it. */
  unlisted: string[]
  /** The two kinds of tables of contents that a book can have. */
  navigation?: string
  ncx?: string
  /** Documents that no browser can show, with their replacements in the reading order. */
  replaced: Map<string, string>
}

function findPackage(files: BookFiles): string | undefined {
  const container = files.find('META-INF/container.xml')
  const named = container && first(parseXml(files.text(container)), 'rootfile')?.attributes['full-path']
  const href = named && files.resolve('', named)?.href
  if (href && files.sizes.has(href)) return href
  return [...files.sizes.keys()].find((path) => path.toLowerCase().endsWith('.opf'))
}

function chapterOf(item: Item, items: Items, itemref: Tag['attributes'] = {}): Chapter {
  const shown = shownFor(item, items)
  const asked = words(itemref.properties).map((property) => property.replace(/^rendition:/, ''))
  const valueOf = (name: string) => asked.find((one) => one.startsWith(name + '-'))?.slice(name.length + 1)
  const page = valueOf('page-spread')
  const mediaOverlay = items.get(shown.overlayId ?? item.overlayId ?? '')?.href
  const properties: Chapter['properties'] = {
    ...presentationOf(valueOf),
    ...((page === 'left' || page === 'right' || page === 'center') && { page }),
    ...(valueOf('align-x') === 'center' && { centered: true as const }),
    ...(itemref.linear === 'no' && { linear: false }),
    ...(mediaOverlay && { mediaOverlay }),
  }
  return {
    href: shown.href,
    type: shown.type,
    ...(mediaOverlay && { alternate: [{ href: mediaOverlay, type: 'application/smil+xml' }] }),
    ...(Object.keys(properties).length && { properties }),
  }
}

/** Returns the reading order from the spine. If that is empty, all listed pages, or else all pages in the folder. */
function readingOrderOf(
  files: BookFiles,
  spine: Tag,
  items: Items,
  navigation: string | undefined,
): Chapter[] {
  const isThere = ({ href }: Resource) => files.sizes.has(href)
  const ids = new Map<Item, string>()
  const stated = [...all(spine, 'itemref')].flatMap(({ attributes }) => {
    const id = attributes.idref ?? ''
    const item = items.get(id)
    // Another section of the same file would be a chapter that repeats all of it
    if (!item || (ids.get(item) ?? id) !== id) return []
    ids.set(item, id)
    return [chapterOf(item, items, attributes)]
  })
  if (stated.some(isThere)) return stated
  const listed = [...new Set(items.values())].filter(
    (item) => /html/.test(item.type) && isThere(item) && item.href !== navigation,
  )
  if (listed.length) return listed.map((item) => chapterOf(item, items))
  return [...files.sizes.keys()]
    .filter((path) => /\.x?html?$/i.test(path))
    .toSorted(new Intl.Collator('en', { numeric: true }).compare)
    .map((path) => ({ href: path, type: mediaTypeOf(path) }))
}

function resourcesOf(items: Items, readingOrder: Chapter[], navigation?: string, cover?: string): Resource[] {
  const chapters = new Set(readingOrder.map(({ href }) => href))
  const resources = [...new Set(items.values())]
    .filter(({ href }) => !chapters.has(href) || href === cover || href === navigation)
    .map((item): Resource => {
      const { href, type } = item
      const rel = [href === cover && 'cover', href === navigation && 'contents'].filter(
        (one) => one !== false,
      )
      const fallback = pictureFor(item, items)?.href
      return { href, type, ...(rel.length && { rel }), ...(fallback && { fallback }) }
    })
  // Found on a page, but not in the list
  if (cover && !resources.some(({ href }) => href === cover))
    resources.push({ href: cover, type: mediaTypeOf(cover), rel: ['cover'] })
  return resources
}

export function readPackage(files: BookFiles): PackageDocument {
  const href = findPackage(files)
  if (!href) throw new Error('It has no package document')
  const root = parseXml(files.text(href))
  const packageTag = first(root, 'package') ?? root
  restoreWellKnownNames(packageTag)
  const spine = first(packageTag, 'spine') ?? packageTag

  const items = readItems(files, href, first(packageTag, 'manifest') ?? packageTag)
  const listed = [...new Set(items.values())]
  const navigation = listed.find(({ properties }) => properties.includes('nav'))?.href
  const ncx =
    items.get(spine.attributes.toc ?? '') ?? listed.find(({ type }) => type === 'application/x-dtbncx+xml')
  const readingOrder = withGeneratedOverlays(files, readingOrderOf(files, spine, items, navigation))
  if (!readingOrder.length) throw new Error('It has no chapters')
  const locked = protectedPages(
    files,
    readingOrder.map((chapter) => chapter.href),
  )
  for (const chapter of readingOrder) if (locked.has(chapter.href)) chapter.protected = true
  const cover = findCover(files, href, packageTag, items)

  const metadata = readMetadata(packageTag, first(packageTag, 'metadata'), spine)
  const options = files.find('META-INF/com.apple.ibooks.display-options.xml')
  if (!metadata.presentation.layout && options && /fixed-layout["']\s*>\s*true/.test(files.text(options)))
    metadata.presentation.layout = 'fixed'

  const hrefs = new Set([cover, ...listed.map((item) => item.href)])
  const isEpub3 = parseFloat(packageTag.attributes.version ?? '') >= 3
  return {
    href,
    unlisted: isEpub3
      ? [...files.sizes.keys()].filter((path) => mediaTypeOf(path).startsWith('image/') && !hrefs.has(path))
      : [],
    manifest: { metadata, readingOrder, resources: resourcesOf(items, readingOrder, navigation, cover) },
    navigation,
    ncx: ncx?.href,
    replaced: new Map(
      listed
        .map((item) => [item.href, shownFor(item, items).href] as const)
        .filter(([own, shown]) => own !== shown),
    ),
  }
}
