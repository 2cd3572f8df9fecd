import { followLink } from '#app/lib/publication/hrefs.ts'
import type { Manifest } from '#host/publications/manifest.ts'
import type { ChapterLoader } from './chapter-loader.ts'
import { linkOf } from './sanitize.ts'

/**
 * Returns whether a book of fixed pages begins with its cover, which is shown alone when other pages are side by side.
 */
export async function beginsWithCover(
  { readingOrder, resources, metadata }: Manifest,
  loader: ChapterLoader,
): Promise<boolean> {
  const front = readingOrder[0]!
  const isFixed = (front.properties?.layout ?? metadata.presentation.layout) === 'fixed'
  const cover = [...resources, ...readingOrder].find(({ rel }) => rel?.includes('cover'))?.href
  if (!isFixed || !cover) return false
  if (front.href === cover) return true
  const page = await loader.text(front.href).catch(() => null)
  return [...(page?.querySelectorAll('img, image') ?? [])].some((picture) => {
    const link = picture.getAttribute('src') ?? linkOf(picture)
    return link !== '' && followLink(front.href, link)?.href === cover
  })
}
