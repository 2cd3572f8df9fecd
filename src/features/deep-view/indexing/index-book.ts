import { getPositions } from '#app/core/native/native-player.ts'
import { withoutFragment } from '#app/lib/publication/hrefs.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import type { PublicationManifest } from '#app/lib/publication/manifests.ts'
import type { EntityTag } from '#app/platform/entity-tagger.ts'
import { readChapterText } from './chapter-text.ts'
import type { IndexedEntity } from './entity-names.ts'
import { contextAround, type IndexingControls, indexSections } from './index-sections.ts'
import { buildChapterTitles, buildPositionIndex, pageFor, type PositionIndex } from './position-index.ts'

function buildLocator(
  { href, type }: { href: string; type?: string },
  text: string,
  tag: EntityTag,
  title: string,
  pages: PositionIndex,
): Locator {
  const progression = tag.start / text.length
  const position = pageFor(pages, href, progression)
  return {
    href,
    type: type ?? 'application/xhtml+xml',
    title,
    locations: { progression, ...(position !== null && { position }) },
    text: contextAround(text, tag),
  }
}

/** Finds the names in a book whose publication is open. */
export async function indexBook({
  bookUuid,
  manifest,
  ...controls
}: IndexingControls & { bookUuid: string; manifest: PublicationManifest }): Promise<IndexedEntity[]> {
  const titles = buildChapterTitles(manifest)
  const pages = buildPositionIndex(await getPositions(bookUuid).catch(() => []))
  const chapters = (manifest.readingOrder ?? []).map((link, index) => async () => {
    const text = await readChapterText(bookUuid, link)
    const title = titles.get(withoutFragment(link.href)) ?? `Chapter ${index + 1}`
    return { text, locate: (tag: EntityTag) => buildLocator(link, text, tag, title, pages) }
  })
  return indexSections('chapter', chapters, controls)
}
