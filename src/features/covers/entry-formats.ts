import { isChosenCover } from '#app/core/files/storage-layout.ts'
import type { BookRow } from '#app/database/books/book-query.ts'
import type { EntrySource } from '#app/database/entries/entry-books.ts'
import type { BookFormat } from '#app/database/schema.ts'
import { pickCopy } from '#app/database/servers/preferred-formats.ts'
import { speaksStoryteller } from '#app/database/servers/provider-facts.ts'
import { availableCopies } from '#app/features/library/downloaded-formats.ts'
import type { CoverKind } from '#app/ui/covers/cover-view.tsx'

/** The columns that covers need, of a book and each of its copies. */
const coverFields = [
  'serverUuid',
  'serverBaseUrl',
  'serverProvider',
  'serverBookUuid',
  'serverUpdatedAt',
  'ebookCoverUrl',
  'audiobookCoverUrl',
  'ebookCoverLocalPath',
  'audiobookCoverLocalPath',
] as const

/** The fields of a book that covers need. Every row that the library returns has them. */
export type CoverBook = Pick<BookRow, 'uuid' | 'title' | (typeof coverFields)[number]> & {
  authors: readonly { name: string }[]
  ebook: Pick<NonNullable<BookRow['ebook']>, 'downloadStatus'> | null
  audiobook: Pick<NonNullable<BookRow['audiobook']>, 'downloadStatus'> | null
  readaloud: Pick<NonNullable<BookRow['readaloud']>, 'downloadStatus' | 'status' | 'generated'> | null
  sources?: readonly EntrySource[]
  /** The copy that represents the entry, if it may be another one. */
  entryUuid?: string
}

export type EntryFormats = {
  hasEbook: boolean
  hasAudio: boolean
  hasReadaloud: boolean
  /** A finished readaloud from a source. */
  hasReadaloudFile: boolean
  coverKind: CoverKind
  hasBothCovers: boolean
  /** The copies from which the formats are taken. */
  ebookHolder: EntrySource | null
  audioHolder: EntrySource | null
  readaloudHolder: EntrySource | null
}

/** Returns the copy that provides a format: the user's choice, else that of the servers, else the entry's own book. */
function holderOf(entry: CoverBook, format: BookFormat): EntrySource | null {
  const holders = (entry.sources ?? []).filter((source) => source[`${format}DownloadStatus`])
  return pickCopy(availableCopies(holders, format), format, entry.uuid)
}

/** Returns the formats that an entry has in all of its copies, and the copies that provide them. */
export function entryFormats(entry: CoverBook): EntryFormats {
  const { sources = [], ebook, audiobook, readaloud } = entry
  const ebookHolder = holderOf(entry, 'ebook')
  const audioHolder = holderOf(entry, 'audiobook')
  const readaloudHolder = holderOf(entry, 'readaloud')
  const hasEbook = !!(ebook ?? ebookHolder)
  const hasAudio = !!(audiobook ?? audioHolder)
  const hasReadaloud = !!(readaloud ?? readaloudHolder)
  return {
    hasEbook,
    hasAudio,
    hasReadaloud,
    hasReadaloudFile:
      (readaloud?.status === 'ALIGNED' && readaloud.generated !== 'true') ||
      sources.some(
        (source) =>
          source.readaloudDownloadStatus &&
          source.readaloudStatus === 'ALIGNED' &&
          source.readaloudGenerated !== 'true',
      ),
    coverKind: hasEbook || hasReadaloud ? 'ebook' : 'audio',
    hasBothCovers: hasReadaloud || (hasEbook && hasAudio),
    ebookHolder,
    audioHolder,
    readaloudHolder,
  }
}

const hasCover = (source: EntrySource, side: 'ebook' | 'audiobook') =>
  !!(
    source[`${side}CoverUrl`] ||
    source[`${side}CoverLocalPath`] ||
    (source.serverBookUuid && speaksStoryteller(source.serverProvider))
  )

/**
 * Returns the entry with the cover of the copy that provides a format, or of another if that one has none. A cover that
 * the user chose comes first: the copy may have been linked later, or been away.
 */
function coverBookFor<Book extends CoverBook>(
  book: Book,
  holder: EntrySource | null,
  side: 'ebook' | 'audiobook',
): Book {
  const copies = holder ? [holder, ...(book.sources ?? [])] : (book.sources ?? [])
  const source =
    copies.find((copy) => isChosenCover(copy[`${side}CoverLocalPath`])) ??
    copies.find((copy) => hasCover(copy, side)) ??
    holder
  if (!source || source.bookUuid === book.uuid) return book
  const cover = Object.fromEntries(coverFields.map((field) => [field, source[field] ?? null]))
  return { ...book, uuid: source.bookUuid, ...cover }
}

/** Returns the books whose covers are shown for the entry's text and for its audio, the same for each of its copies. */
export const entryCoverBooks = <Book extends CoverBook>(
  entry: Book,
  { ebookHolder, audioHolder, readaloudHolder }: EntryFormats = entryFormats({
    ...entry,
    uuid: entry.entryUuid ?? entry.uuid,
  }),
): { ebook: Book; audio: Book } => ({
  ebook: coverBookFor(entry, readaloudHolder ?? ebookHolder, 'ebook'),
  audio: coverBookFor(entry, audioHolder, 'audiobook'),
})

/** Returns the one or two covers that an entry shows. */
export function coversForEntry<Book extends CoverBook>(entry: Book): { book: Book; kind: CoverKind }[] {
  const formats = entryFormats(entry)
  const books = entryCoverBooks(entry, formats)
  const kinds = formats.hasBothCovers ? (['ebook', 'audio'] as const) : [formats.coverKind]
  return kinds.map((kind) => ({ book: books[kind], kind }))
}
