import { normalizeAsin, parseIsbn13 } from '#app/database/books/identifiers.ts'
import { type RemoteBook, serverAddedAt } from '#app/features/sources/catalog-import.ts'
import { obfuscateId } from '#app/lib/errors/redaction.ts'
import { absPodcastShow } from './podcast-facts.ts'
import type { AbsItem } from './records.ts'
import { absItemSeries } from './series.ts'
import { absCoverUrl } from './urls.ts'

export const absItemTitle = ({ media }: AbsItem): string => media.metadata.title || 'Unknown Title'

/** Returns true for an ebook without audio, which the server lists like any other book. */
export const lacksAudio = ({ media }: AbsItem): boolean => media.numAudioFiles === 0 && !media.duration

export const absItemCoverUrl = ({ id, updatedAt, media }: AbsItem, baseUrl: string): string | null =>
  media.coverPath ? absCoverUrl(baseUrl, id, undefined, updatedAt) : null

const credit = (name: string | null | undefined, role: 'aut' | 'nrt') => (name ? [{ name, role }] : [])

/** The change stamp includes the server's address, which is part of the cover's. */
const commonFields = (item: AbsItem, baseUrl: string, stampVersion: string) => ({
  remoteId: item.id,
  audiobookCoverUrl: absItemCoverUrl(item, baseUrl),
  addedAt: serverAddedAt(item.addedAt),
  changeStamp: `${stampVersion}:${item.updatedAt}:${obfuscateId(baseUrl)}`,
})

export function absRemoteBook(item: AbsItem, baseUrl: string, knownSeries: ReadonlySet<string>): RemoteBook {
  const { metadata, size, duration } = item.media
  return {
    ...commonFields(item, baseUrl, 'abs2'),
    title: absItemTitle(item),
    subtitle: metadata.subtitle,
    description: metadata.description,
    hasAllTexts: true,
    language: metadata.language,
    publicationDate: metadata.publishedDate || metadata.publishedYear || null,
    creators: [...credit(metadata.authorName, 'aut'), ...credit(metadata.narratorName, 'nrt')],
    series: absItemSeries(metadata, knownSeries),
    formats: [{ kind: 'audiobook', sizeBytes: size, durationSeconds: duration }],
    isbn13: parseIsbn13(metadata.isbn),
    asin: normalizeAsin(metadata.asin),
  }
}

export function absPodcastRemoteBook(item: AbsItem, baseUrl: string): RemoteBook {
  const { title, description, language, author } = absPodcastShow(item)
  return {
    ...commonFields(item, baseUrl, 'absp1'),
    title,
    description,
    language,
    creators: credit(author, 'aut'),
    formats: [{ kind: 'audiobook', sizeBytes: item.media.size }],
  }
}
