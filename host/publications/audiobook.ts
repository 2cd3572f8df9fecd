import type { AudiobookManifest, AudioContentsEntry, AudioTrack } from '#app/lib/publication/manifests.ts'
import type { NarrationClip } from './clips.ts'
import { flatEntries } from './contents.ts'
import type { ContentsEntry } from './manifest.ts'
import { mediaTypeOf } from './media-types.ts'
import type { Publication } from './publication.ts'

/** Returns the length of a file whose narration continues to its end. For the others, the book itself says it. */
const lengthOf = async (path: string) => {
  const { secondsOf } = await import('../audio/audio-length.ts')
  return secondsOf(path).catch(() => undefined)
}

/** Returns a readaloud's narration as an audiobook, with the table of contents of its text. */
export async function audiobookOf(
  { manifest, files, locate }: Publication,
  narration: NarrationClip[],
): Promise<AudiobookManifest> {
  const clips = narration.filter(({ silent }) => !silent)
  const byText = Map.groupBy(clips, ({ textResource }) => textResource)
  const spokenFrom = (href: string) => {
    const place = locate({ href })
    return byText
      .get(place?.href ?? '')
      ?.find(({ locator }) => locator.locations!.progression! >= place!.locations!.progression!)
  }
  // A heading without narration is replaced by the entries below it
  const spoken = (entries: ContentsEntry[]): AudioContentsEntry[] =>
    entries.flatMap(({ title, href, children }) => {
      const below = spoken(children ?? [])
      const clip = href && spokenFrom(href)
      if (!clip) return below
      return {
        href: `${clip.relativeUrl}#t=${clip.start}`,
        title,
        ...(below.length && { children: below }),
      }
    })
  const toc = spoken(manifest.toc)
  const headings = flatEntries(toc)

  const trackOf = async ([href, parts]: [string, NarrationClip[]]): Promise<AudioTrack> => {
    const toItsEnd = parts.some(({ end }) => end === undefined)
    const known = Math.max(...parts.map(({ start, end = start }) => end))
    const title = headings.find((heading) => heading.href.startsWith(href + '#'))?.title
    return {
      href,
      type: manifest.resources.find((resource) => resource.href === href)?.type ?? mediaTypeOf(href),
      duration: (toItsEnd && (await lengthOf(files.path(href)))) || known,
      ...(title && { title }),
    }
  }
  const byAudio = Map.groupBy(clips, ({ relativeUrl }) => relativeUrl)
  return { readingOrder: await Promise.all([...byAudio].map(trackOf)), toc }
}
