import { clamp } from 'es-toolkit/math'
import type { BookRow } from '#app/database/books/book-query.ts'
import { extractPath } from '#app/lib/publication/hrefs.ts'
import { getTotalDuration, parseFragmentsTime } from '#app/lib/publication/locator-fractions.ts'
import type { Locator, TimedLocator } from '#app/lib/publication/locator.ts'
import { parseTimeFragmentOrNull } from '#app/lib/publication/time-fragments.ts'

type Tracks = NonNullable<Parameters<typeof getTotalDuration>[0]>

const oncePerUuid = <Item extends { uuid: string }>(items: readonly Item[]): Item[] => [
  ...new Map(items.map((item) => [item.uuid, item])).values(),
]

/** Returns the copy whose details the merged book gets. */
const pickFeaturedBook = (books: readonly BookRow[]): BookRow | null =>
  books.find(({ readaloud }) => readaloud) ?? books[0] ?? null

const pickMergedDescription = (books: readonly BookRow[]): string | null =>
  (['readaloud', 'audiobook', 'ebook'] as const)
    .flatMap((format) => books.filter((book) => book[format]))
    .find(({ description }) => description?.trim())?.description ?? null

/** Returns the body of the server's merge request. */
export function buildMergePayload(books: readonly BookRow[]) {
  const featured = pickFeaturedBook(books)
  if (!featured) throw new Error('No books selected')
  const { title, subtitle, language, publicationDate, rating } = featured
  const creators = [
    ...featured.authors.map((author) => ({ ...author, role: 'aut' })),
    ...featured.narrators.map((narrator) => ({ ...narrator, role: 'nrt' })),
    ...featured.creators,
  ]
  return {
    from: books.map(({ uuid }) => uuid),
    update: { title, subtitle, language, publicationDate, rating, description: pickMergedDescription(books) },
    relations: {
      creators: oncePerUuid(creators).map(({ uuid, name, fileAs, role }) => ({ uuid, name, fileAs, role })),
      series: oncePerUuid(featured.series).map((series) => ({
        uuid: series.uuid,
        name: series.name,
        featured: series.featured,
        position: series.position,
      })),
      tags: oncePerUuid(featured.tags).map(({ name }) => name),
    },
  }
}

/** Returns the seconds from the start of the whole audiobook. */
function getAudioGlobalSeconds({ href, locations }: Locator, tracks: Tracks): number | null {
  const seconds = parseFragmentsTime(locations?.fragments) ?? parseTimeFragmentOrNull(href)
  if (seconds === null) {
    const [fraction, total] = [locations?.totalProgression, getTotalDuration(tracks)]
    return typeof fraction === 'number' && total > 0 ? clamp(fraction, 0, 1) * total : null
  }
  const index = tracks.findIndex((track) => extractPath(track.href) === extractPath(href))
  return seconds + getTotalDuration(tracks.slice(0, Math.max(0, index)))
}

/** Returns one position for both formats: the locator in the text, with the time in the audio as a fragment. */
export function buildMergedPosition({
  ebook,
  audio,
  audioReadingOrder = [],
}: {
  ebook: TimedLocator | undefined
  audio: TimedLocator | undefined
  audioReadingOrder?: Tracks
}): TimedLocator | null {
  if (!ebook || !audio) return ebook ?? audio ?? null
  const timestamp = Math.max(ebook.timestamp, audio.timestamp)
  const seconds = getAudioGlobalSeconds(audio.locator, audioReadingOrder)
  if (seconds === null) return { locator: ebook.locator, timestamp }
  const { locations } = ebook.locator
  const others = locations?.fragments?.filter((fragment) => !/(?:^|[#&?;])t=/.test(fragment)) ?? []
  return {
    locator: { ...ebook.locator, locations: { ...locations, fragments: [...others, `t=${seconds}`] } },
    timestamp,
  }
}
