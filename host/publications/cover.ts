import type { BookFiles } from './files.ts'
import type { Resource } from './manifest.ts'
import { isPage, isPicture } from './media-types.ts'
import type { Item, Items } from './package-items.ts'
import { all, first, parseXml, type Tag } from './xml.ts'

const pictureStart = /^(\xff\xd8\xff|\x89PNG|GIF8|BM|RIFF....WEBP|....ftyp(avi|hei|mif))/s

/** Returns the picture itself, or the one on the page. Undefined when the file is missing, empty or not a picture. */
function pictureIn(files: BookFiles, { href, type }: Resource): string | undefined {
  if (!files.sizes.get(href)) return
  if (type === 'image/svg+xml' || pictureStart.test(files.start(href, 12).toString('latin1'))) return href
  if (!isPage(type)) return
  const picture = first(parseXml(files.text(href)), 'img', 'image')?.attributes
  const target = picture && files.resolve(href, picture.src ?? picture.href ?? '')
  return target && files.sizes.get(target.href) ? target.href : undefined
}

/** Finds the cover. Books name it in many ways, some of which are wrong. */
export function findCover(files: BookFiles, packageHref: string, packageTag: Tag, items: Items) {
  const listed = [...items.values()]
  const at = (link = '') => {
    const href = link && files.resolve(packageHref, link)?.href
    return listed.find((item) => item.href === href)
  }
  const named = [...all(packageTag, 'meta')].find(({ attributes }) => attributes.name === 'cover')
  const guided = [...all(packageTag, 'reference')].find(({ attributes }) =>
    /^cover/i.test(attributes.type ?? ''),
  )
  const candidates: (Item | undefined)[] = [
    listed.find(({ properties }) => properties.includes('cover-image')),
    items.get(named?.attributes.content ?? ''),
    at(named?.attributes.content),
    at(guided?.attributes.href),
    listed.find(({ type, id, href }) => isPicture(type) && /cover/i.test(id + href.split('/').at(-1))),
  ]
  for (const item of candidates)
    try {
      const picture = item && pictureIn(files, item)
      if (picture) return picture
    } catch {
      // An unreadable page names no picture
    }
}
