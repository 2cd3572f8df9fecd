import type { EntryBook, EntrySource } from '#app/database/entries/entry-books.ts'
import { pickCopy } from '#app/database/servers/preferred-formats.ts'
import { isSerial } from '#app/features/serials/serial-kinds.ts'

const CREATE_NARRATION_TITLE = 'Generate Audio'
const RETRY_NARRATION_TITLE = 'Retry Generating Audio'

export type NarrationActionState =
  | { kind: 'hidden' }
  | { kind: 'available'; targetBookUuid: string; retry: boolean }
export type EntryNarrationJob = NonNullable<EntryBook['narrationJob']>

export const entryHasReadaloud = ({
  readaloud,
  sources,
}: Pick<EntryBook, 'readaloud' | 'sources'>): boolean =>
  !!readaloud || sources.some((copy) => copy.readaloudStatus)

/** Returns the copy whose downloaded ebook would be narrated. */
export const narrationTargetBookUuid = (book: Pick<EntryBook, 'uuid' | 'sources'>): string | null =>
  pickCopy(
    book.sources.filter((copy) => copy.ebookDownloadStatus === 'DOWNLOADED'),
    'ebook',
    book.uuid,
  )?.bookUuid ?? null

const ownOrFirst = (
  { uuid, sources }: Pick<EntryBook, 'uuid' | 'sources'>,
  isMeant: (copy: EntrySource) => boolean,
) => sources.find((copy) => copy.bookUuid === uuid && isMeant(copy)) ?? sources.find(isMeant)
/** Returns the copy that has audio from this device: if possible the book itself. */
export const recordedCopy = (book: Pick<EntryBook, 'uuid' | 'sources'>): EntrySource | undefined =>
  ownOrFirst(book, (copy) => copy.readaloudGenerated === 'true')
/** Returns the one whose audio lacks chapters. */
const unfinishedNarrationUuid = (book: Pick<EntryBook, 'uuid' | 'sources'>): string | undefined =>
  ownOrFirst(book, (copy) => !!copy.readaloudUnfinished)?.bookUuid

export function createNarrationState({
  enabled,
  platformSupported,
  book,
}: {
  enabled: boolean
  platformSupported: boolean
  book: EntryBook | null | undefined
}): NarrationActionState {
  if (!enabled || !platformSupported || !book || book.narrationJob?.status === 'GENERATING')
    return { kind: 'hidden' }
  // Reading would open the readaloud, which never gets the serial's next chapters
  if (isSerial(book)) return { kind: 'hidden' }
  if (book.narrationJob?.status === 'ERROR')
    return { kind: 'available', targetBookUuid: book.uuid, retry: true }
  const targetBookUuid =
    unfinishedNarrationUuid(book) ?? (entryHasReadaloud(book) ? null : narrationTargetBookUuid(book))
  return targetBookUuid ? { kind: 'available', targetBookUuid, retry: false } : { kind: 'hidden' }
}

export const createNarrationTitle = (state: NarrationActionState): string =>
  state.kind === 'available' && state.retry ? RETRY_NARRATION_TITLE : CREATE_NARRATION_TITLE

/** Returns the narration job of the book itself, else that of a linked copy. */
export function pickEntryNarrationJob(
  book: EntryBook | null | undefined,
  booksWithJobs: readonly Pick<EntryBook, 'uuid' | 'narrationJob'>[] = [],
): EntryNarrationJob | null {
  if (!book) return null
  const copies = booksWithJobs.filter(
    ({ uuid }) => uuid !== book.uuid && book.sources.some((copy) => copy.bookUuid === uuid),
  )
  const holder = [book, ...copies].find((candidate) => candidate.narrationJob)
  return holder?.narrationJob ? { ...holder.narrationJob, bookUuid: holder.uuid } : null
}
