import { uniq } from 'es-toolkit/array'

/** The cards of a book's page in their default order, as the card settings list them. */
export const METADATA_CARD_META = {
  download: { title: 'Download', subtitle: 'Download state, progress, and what is on this device' },
  length: { title: 'Length', subtitle: 'Listening time, or page count for ebooks' },
  published: { title: 'Published', subtitle: 'Year the book was published' },
  narration: { title: 'Generated Audio', subtitle: 'Shown when this device generated a book’s audio' },
  source: { title: 'Source', subtitle: 'The server this book came from' },
  downloadedFormats: { title: 'Downloaded Formats', subtitle: 'Formats already on this device' },
  cloudFormats: { title: 'Cloud Formats', subtitle: 'Formats available to download' },
  hardcover: { title: 'Hardcover', subtitle: "The book's state on Hardcover, while an account is connected" },
  fileSize: { title: 'File Size', subtitle: 'Size of the audio on disk' },
  pages: { title: 'Pages', subtitle: 'Page count from the ebook' },
  codec: { title: 'Codec', subtitle: 'Audio codec, e.g. AAC' },
  container: { title: 'Container', subtitle: 'Audio container, e.g. M4B' },
} as const
export type MetadataCardId = keyof typeof METADATA_CARD_META
type CardSetup = { order?: readonly unknown[]; hidden?: readonly unknown[] } | null | undefined

const isMetadataCardId = (value: unknown): value is MetadataCardId =>
  typeof value === 'string' && Object.hasOwn(METADATA_CARD_META, value)

const DEFAULT_METADATA_CARD_ORDER: readonly MetadataCardId[] =
  Object.keys(METADATA_CARD_META).filter(isMetadataCardId)

/** Adds missing cards to a stored order, each after the last card that precedes it by default. */
export function normalizeMetadataCardOrder(stored?: readonly unknown[] | null): MetadataCardId[] {
  const order = uniq((stored ?? []).filter(isMetadataCardId))
  for (const [defaultIndex, id] of DEFAULT_METADATA_CARD_ORDER.entries()) {
    if (order.includes(id)) continue
    const before = order.findLastIndex((other) => DEFAULT_METADATA_CARD_ORDER.indexOf(other) < defaultIndex)
    order.splice(before + 1, 0, id)
  }
  return order
}

export const resolveVisibleMetadataCards = (
  available: readonly MetadataCardId[],
  setup?: CardSetup,
): MetadataCardId[] =>
  normalizeMetadataCardOrder(setup?.order).filter(
    (id) => available.includes(id) && !setup?.hidden?.includes(id),
  )

export const isDefaultMetadataCardSetup = (setup?: CardSetup): boolean =>
  !setup?.order?.length && !setup?.hidden?.length
