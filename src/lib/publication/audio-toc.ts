import { withoutFragment } from './hrefs.ts'
import type { AudiobookManifest, AudioContentsEntry, Clip } from './manifests.ts'

type TextToc = readonly { href?: string; title?: string; children?: TextToc }[] | null | undefined

export const hasPlayableReadingOrder = (manifest: AudiobookManifest | null | undefined): boolean =>
  manifest?.readingOrder?.some((item) => Boolean(item?.href)) ?? false

/** The title of the first entry, depth first, that points into the same file. */
export function findEpubTocTitle(toc: TextToc, href: string): string | undefined {
  for (const entry of toc ?? []) {
    const title = withoutFragment(entry.href) === withoutFragment(href) ? entry.title : undefined
    const found = title ?? findEpubTocTitle(entry.children, href)
    if (found !== undefined) return found
  }
  return undefined
}

/** Names each audio file of a readaloud after the chapter in which its narration starts. */
export function buildReadaloudAudioToc(
  readingOrder: readonly { href: string; title?: string }[] | null | undefined,
  epubToc: TextToc,
  clips: readonly Partial<Pick<Clip, 'relativeUrl' | 'locator' | 'textResource'>>[] | null | undefined,
): AudioContentsEntry[] {
  if (!readingOrder?.length || !epubToc?.length || !clips?.length) return []
  const textOf = new Map<string, string>()
  for (const { relativeUrl, locator, textResource } of clips) {
    const text = locator?.href ?? withoutFragment(textResource)
    if (relativeUrl && text && !textOf.has(relativeUrl)) textOf.set(relativeUrl, text)
  }
  return readingOrder
    .filter(({ href }) => href)
    .map((item) => {
      const text = textOf.get(item.href)
      const title = (text && findEpubTocTitle(epubToc, text)) || item.title
      return { href: `${item.href}#t=0`, ...(title && { title }) }
    })
}
