import { minBy } from 'es-toolkit/array'
import { sum } from 'es-toolkit/math'
import { parseIsbn13 } from '#app/database/books/identifiers.ts'
import type { BookFormat } from '#app/database/schema.ts'
import { type RemoteBook, type RemoteFormat, serverAddedAt } from '#app/features/sources/catalog-import.ts'
import { sourceFilenameOf } from '#app/features/sources/source-filename.ts'
import { bookOrbitUrl } from '#app/lib/addresses/bookorbit-url.ts'
import { GoneError } from '#app/lib/errors/failure-code.ts'
import { isAudioExtension } from '#app/lib/files/file-extensions.ts'
import { numberOrNull } from '#app/lib/json/loose-json.ts'
import type { BookOrbitAccess, BookOrbitBook, BookOrbitFile } from '#app/services/bookorbit/records.ts'

const KINDS = ['ebook', 'readaloud', 'audiobook'] as const

export function fileKind({ role, format, mediaOverlay }: BookOrbitFile): BookFormat | null {
  if (role !== 'primary' && role !== 'content') return null
  const name = format?.toLowerCase() ?? ''
  if (isAudioExtension(`.${name}`)) return 'audiobook'
  if (name !== 'epub' && name !== 'kepub') return null
  return mediaOverlay?.available ? 'readaloud' : 'ebook'
}

const filesOf = (book: BookOrbitBook, kind: BookFormat) =>
  book.files.filter((file) => fileKind(file) === kind)

/**
 * Returns the file of a format. The server lists files in no order, so the lowest id is chosen. Throws when there is
 * none.
 */
export function fileFor(book: BookOrbitBook, kind: BookFormat): BookOrbitFile {
  const file = minBy(filesOf(book, kind), ({ id }) => id)
  if (!file) throw new GoneError(`The ${kind} of this book is missing on the server`)
  return file
}

export const fileDownloadUrl = (baseUrl: string, fileId: number): string =>
  bookOrbitUrl(baseUrl, `/books/files/${fileId}/download`)

export function bookOrbitSeries({
  seriesMemberships,
  seriesName,
  seriesIndex,
}: BookOrbitBook): { name: string; position: number | null }[] {
  return (seriesMemberships ?? (seriesName ? [{ seriesName, seriesIndex }] : [])).map((membership) => ({
    name: membership.seriesName,
    position: membership.seriesIndex === null ? null : numberOrNull(Number(membership.seriesIndex)),
  }))
}

const sumIfKnown = (values: (number | null)[]) =>
  values.every((value) => value !== null) ? sum(values) : null

function mapFormat(baseUrl: string, book: BookOrbitBook, kind: BookFormat): RemoteFormat {
  const file = fileFor(book, kind)
  const parts = kind === 'audiobook' ? filesOf(book, kind) : [file]
  return {
    kind,
    sourceUrl: kind === 'audiobook' ? null : fileDownloadUrl(baseUrl, file.id),
    sizeBytes: sumIfKnown(parts.map(({ sizeBytes }) => sizeBytes)),
    sourceFilename: sourceFilenameOf(parts.map(({ filename }) => filename)),
    ...(kind !== 'ebook' && {
      durationSeconds: sumIfKnown(parts.map(({ durationSeconds }) => durationSeconds || null)),
    }),
  }
}

/** A book without a change stamp is always rewritten. Another number in the stamp makes all known books be rewritten. */
export function mapBook(baseUrl: string, book: BookOrbitBook, noStamp = false): RemoteBook {
  const coverUrl = (medium: string) =>
    book.hasCover
      ? bookOrbitUrl(
          baseUrl,
          `/books/${book.id}/cover?t=${encodeURIComponent(book.coverVersion)}&medium=${medium}&size=display`,
        )
      : null
  return {
    remoteId: String(book.id),
    title: book.title ?? 'Untitled',
    subtitle: book.subtitle,
    description: book.description,
    language: book.language,
    publicationDate: book.publishedDate ?? book.publishedYear?.toString() ?? null,
    ebookCoverUrl: coverUrl('ebook'),
    audiobookCoverUrl: coverUrl('audio'),
    formats: KINDS.filter((kind) => filesOf(book, kind).length).map((kind) => mapFormat(baseUrl, book, kind)),
    creators: [
      ...book.authors.map((name) => ({ name, role: 'aut' as const })),
      ...book.narrators.map((name) => ({ name, role: 'nrt' as const })),
    ],
    series: bookOrbitSeries(book),
    isbn13: parseIsbn13(book.isbn13),
    addedAt: serverAddedAt(book.addedAt),
    changeStamp: noStamp ? null : `bookorbit3:${JSON.stringify(book)}`,
  }
}

export const hasPermission = ({ user }: Pick<BookOrbitAccess, 'user'>, permission: string): boolean =>
  user.isSuperuser || user.permissions.includes('*') || user.permissions.includes(permission)

export function canEditLibrary(access: BookOrbitAccess, libraryId: number): boolean {
  const library = access.libraries.find(({ id }) => id === libraryId)
  if (!library || !hasPermission(access, 'library_edit_metadata')) return false
  return access.user.isSuperuser || library.accessLevel === 'editor' || library.accessLevel === 'owner'
}
