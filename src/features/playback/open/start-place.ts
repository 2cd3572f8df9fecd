import { noop } from 'es-toolkit/function'
import { getPositions } from '#app/core/native/storyteller.ts'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { upsertBookPosition } from '#app/database/positions/positions.ts'
import { bookRecordEndpoints } from '#app/features/library/book-endpoints.ts'
import { voduroSeedResolved } from '#app/features/playback/bookshelf-slice.ts'
import { readBook, readBookPositions } from '#app/features/playback/cached-reads.ts'
import { applySeedToCache, seedFromLinkedSibling } from '#app/features/positions/sibling-seeds.ts'
import { isAudioShapedRow, resolveDurableVoduroLocator } from '#app/features/positions/start-places.ts'
import { enrichLocatorWithAudioCoords } from '#app/lib/publication/audio-coordinates.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import type { PlayerTrack } from '#app/lib/publication/player-track.ts'
import { progressSyncedFromSibling } from '#app/store/actions.ts'
import { invalidateBook, isDownloaded, type OpenContext, openLog } from './open-context.ts'
import { insertFirstPosition } from './queries.ts'

/** Catches the book up with a linked copy that was read or heard more recently. Returns null when none is ahead. */
export async function seedFromLinkedCopy(open: OpenContext, book: EntryBook): Promise<EntryBook | null> {
  const seed = await seedFromLinkedSibling(book, open.format)
  if (!seed) return null
  open.dispatch(progressSyncedFromSibling(seed))
  open.throwIfSuperseded()
  return (await applySeedToCache(open.dispatch, seed)) ?? book
}

/** The pages of a streamed readaloud are in its open publication, not in the database. */
export async function streamAwarePositions(
  open: OpenContext,
  book: EntryBook,
  { refetch = false } = {},
): Promise<Locator[]> {
  const { dispatch, bookUuid, format } = open
  if (format === 'audiobook') return []
  const stored = await readBookPositions(dispatch, { bookUuid, format }, { refetch })
  return stored.length || isDownloaded(book, format) ? stored : getPositions(bookUuid).catch(() => stored)
}

/** Hands the reader the place in the text that matches a readaloud's stored position, which may be one in its audio. */
export async function seedVoduroFromDurablePosition(
  { dispatch, bookUuid }: OpenContext,
  position: { locator: Locator | null; timestamp: number } | null | undefined,
): Promise<boolean> {
  const stored = position?.locator
  if (!stored) return false
  try {
    const positions = await readBookPositions(dispatch, { bookUuid, format: 'readaloud' })
    const seed = await resolveDurableVoduroLocator(bookUuid, stored, positions)
    openLog.info('durable seed resolved', {
      bookUuid,
      positionable: seed !== null,
      stage: seed?.stage ?? null,
      seedHref: seed?.locator.href,
      seedFragment: seed?.locator.locations?.fragments?.[0] ?? null,
      storedHref: stored.href,
      storedTotalProgression: stored.locations?.totalProgression,
      dbPositionsCount: positions.length,
    })
    if (!seed) return false
    const locator = seed.clip
      ? enrichLocatorWithAudioCoords(seed.locator, seed.clip.relativeUrl, seed.clip.start)
      : seed.locator
    dispatch(voduroSeedResolved({ bookUuid, locator }))
    dispatch(
      bookRecordEndpoints.util.updateQueryData('getBook', { uuid: bookUuid }, (book) => {
        if (book?.position) book.position.locator = locator
      }),
    )
    if (seed.stage === 'precise' && isAudioShapedRow(stored)) {
      await upsertBookPosition(bookUuid, JSON.stringify(locator), position.timestamp).catch(noop)
      openLog.info('normalized audio-shaped position row', { bookUuid, seedHref: locator.href })
    }
    return true
  } catch {
    return false
  }
}

/** Starts a text that was never opened on its first page. */
export async function writeFirstTextPosition(open: OpenContext, book: EntryBook): Promise<void> {
  const { bookUuid, format, dispatch } = open
  const [first] = await streamAwarePositions(open, book, { refetch: true })
  if (!first) return
  await insertFirstPosition(bookUuid, first)
  openLog.debug('first-position locator inserted', { bookUuid, format })
  // the reader waits for the cached book to have a position
  await readBook(dispatch, bookUuid, { refetch: true })
}

/** Starts an audiobook that was never opened at the beginning of its first track. */
export async function writeOriginPosition(
  { bookUuid, dispatch }: OpenContext,
  first: PlayerTrack,
): Promise<void> {
  openLog.info('no audiobook position; creating origin locator', { bookUuid })
  await insertFirstPosition(bookUuid, {
    href: first.relativeUri,
    type: first.mimeType,
    locations: { fragments: ['t=0'], progression: 0, totalProgression: 0 },
  })
  openLog.debug('audiobook origin locator inserted', { bookUuid })
  invalidateBook(dispatch, bookUuid)
}
