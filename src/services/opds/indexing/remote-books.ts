import { maxBy } from 'es-toolkit/array'
import { extractIdentifiers } from '#app/database/books/identifiers.ts'
import { type RemoteBook, type RemoteFormat, serverAddedAt } from '#app/features/sources/catalog-import.ts'
import { decodeUriOrKeep } from '#app/lib/addresses/decode-uri.ts'
import { obfuscateId } from '#app/lib/errors/redaction.ts'
import type { OpdsAcquisitionLink, OpdsEntry } from '#app/services/opds/feed-adapter.ts'
import {
  isKepubLink,
  isSupportedAcquisition,
  type OpdsFormat,
  opdsFormatFromMime,
} from '#app/services/opds/link-formats.ts'

/** Ranks a link: a normal EPUB first, then a Kobo one, then any other file. */
function rankEbook(link: OpdsAcquisitionLink): number {
  if (isKepubLink(link)) return 2
  if (/epub/i.test(link.type) || /\.epub([/?#]|$)/i.test(link.href)) return 3
  return /mobi/i.test(link.type) || /\.(mobi|azw3?|prc)([/?#]|$)/i.test(link.href) ? 0 : 1
}

function toFormats(kind: OpdsFormat, link: OpdsAcquisitionLink | undefined): RemoteFormat[] {
  if (!link) return []
  const name = decodeUriOrKeep(link.href.split(/[?#]/)[0]!.split('/').findLast(Boolean) ?? '')
  return [
    {
      kind,
      sourceUrl: link.href,
      sizeBytes: link.sizeBytes,
      sourceFilename: name.includes('.') ? name : null,
    },
  ]
}

function opdsEntryToRemoteBook(entry: OpdsEntry): RemoteBook {
  const links = Object.groupBy(entry.acquisitionLinks.filter(isSupportedAcquisition), ({ type }) =>
    opdsFormatFromMime(type),
  )
  const ebook = maxBy(links.ebook ?? [], rankEbook)
  const audiobook = links.audiobook?.[0]
  const cover = entry.imageUrl ?? entry.thumbnailUrl ?? null
  const { isbn13, asin } = extractIdentifiers(entry.dcMetadata.identifiers)
  return {
    remoteId: entry.id,
    title: entry.title,
    description: entry.summary ?? null,
    language: entry.dcMetadata.language ?? null,
    publicationDate: entry.dcMetadata.issued ?? null,
    ebookCoverUrl: ebook ? cover : null,
    audiobookCoverUrl: audiobook ? cover : null,
    creators: entry.authors.map((name) => ({ name, role: 'aut' })),
    formats: [...toFormats('ebook', ebook), ...toFormats('audiobook', audiobook)],
    isbn13,
    asin,
    addedAt: serverAddedAt(entry.updated),
  }
}

/** Adds a change stamp. The import skips a book whose stamp is unchanged. */
const withOpdsChangeStamp = (book: RemoteBook): RemoteBook => ({
  ...book,
  changeStamp: `opds1:${obfuscateId(JSON.stringify(book))}`,
})

/** Returns the entries that contain a format that the app can open. */
export const indexableBooks = (entries: readonly OpdsEntry[]): RemoteBook[] =>
  entries
    .map(opdsEntryToRemoteBook)
    .filter(({ formats }) => formats.length)
    .map(withOpdsChangeStamp)
