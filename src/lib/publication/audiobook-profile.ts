import { pickBy } from 'es-toolkit/object'
import type { AudiobookManifest, AudioContentsEntry, AudioTrack } from './manifests.ts'

type Metadata = NonNullable<AudiobookManifest['metadata']>

/** A Readium manifest with the audiobook profile. Empty metadata and an empty table of contents are left out. */
export const createAudiobookManifest = (
  metadata: { [Member in keyof Metadata]?: Metadata[Member] | null },
  readingOrder: AudioTrack[],
  toc: AudioContentsEntry[],
): AudiobookManifest => ({
  '@context': 'https://readium.org/webpub-manifest/context.jsonld',
  metadata: {
    '@type': 'http://schema.org/Audiobook',
    conformsTo: 'https://readium.org/webpub-manifest/profiles/audiobook',
    ...(pickBy(metadata, (value) => value === 0 || Boolean(value)) as Metadata),
  },
  links: [],
  readingOrder,
  ...(toc.length > 0 && { toc }),
})

/** An audiobook without chapters has one that is called like the book. Returns it with the title that the user sees. */
export function nameOnlyChapter(manifest: AudiobookManifest, title: string): AudiobookManifest {
  const { metadata, readingOrder, toc } = manifest
  if (title === metadata?.title || readingOrder?.length !== 1 || (toc && toc.length > 1)) return manifest
  const named = <Entry extends { title?: string }>(entry: Entry) =>
    entry.title === metadata?.title ? { ...entry, title } : entry
  return { ...manifest, readingOrder: readingOrder.map(named), toc: toc?.map(named) }
}
