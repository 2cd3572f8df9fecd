import { skipToken } from '@reduxjs/toolkit/query'
import { useEffect, useMemo, useState } from 'react'
import { View } from 'react-native'
import { logger } from '#app/core/logging/logger.ts'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import type { BookFormat } from '#app/database/schema.ts'
import { useGetBookPositionsQuery, useGetBookQuery } from '#app/features/library/book-endpoints.ts'
import { closeMediaScreen } from '#app/features/navigation/open-media.ts'
import { ebookOpenLoadingLabel } from '#app/features/playback/open/ebook-fetch.ts'
import { openEbookBeside } from '#app/features/playback/open/open-book.ts'
import { OPEN_FAILED_MISSING_DOWNLOAD } from '#app/features/playback/playback-slice.ts'
import {
  getIsPublicationReady,
  getPublicationOpenError,
  getVoduroSeedLocator,
  isOpenSession,
} from '#app/features/playback/selectors.ts'
import { placeToShow } from '#app/features/positions/opening-rules.ts'
import { copiesSettled } from '#app/features/positions/places.ts'
import { placeIn } from '#app/features/positions/project-spot.ts'
import { seedLinkedEbookBeforeOpen } from '#app/features/positions/sibling-seeds.ts'
import { linkedVoduroLocator } from '#app/features/readalong/sentences.ts'
import { Epub } from '#app/features/reader/epub.tsx'
import { VoduroOpenFailedView } from '#app/features/reader/open-failed-view.tsx'
import { listenReadTarget } from '#app/features/transcripts/listen-target.ts'
import { errorText } from '#app/lib/errors/error-text.ts'
import { mediaSessionExited } from '#app/store/actions.ts'
import { useAppDispatch, useAppSelector } from '#app/store/hooks.ts'
import { useIsFocused, useIsNotBackgroundWithGrace } from '#app/ui/layout/focus-hooks.ts'
import { PageMessage } from '#app/ui/messages/page-message.tsx'
import { LoadingView } from '#app/ui/settings/cards.tsx'

/** A reader needs much memory, so it is closed when the app has been in the background for this long. */
const backgroundGraceMs = 10_000

export const BookGone = () => (
  <View className="bg-background flex-1">
    <PageMessage
      title="Book not found"
      text="It is no longer in your library."
      button={{ label: 'Close', press: closeMediaScreen }}
    />
  </View>
)

/** The book's own text: an ebook, or a readaloud's. */
export function OwnReaderPane({
  book,
  format,
  visible,
  onRetry,
  onClose,
}: {
  book: EntryBook
  format: 'ebook' | 'readaloud'
  visible: boolean
  onRetry: () => void
  onClose: () => void
}) {
  // Something else can be opened while this text is shown: its audiobook by "Play from here", or another book over it
  const isOpenBook = useAppSelector((state) => isOpenSession(state, book.uuid, format))
  const seed = useAppSelector(getVoduroSeedLocator)
  const locator = (isOpenBook ? seed : null) ?? book.position?.locator
  const isPublicationReady = useAppSelector(getIsPublicationReady)
  const error = useAppSelector(getPublicationOpenError)
  const isPresent = useIsNotBackgroundWithGrace(backgroundGraceMs)
  const isFocused = useIsFocused()
  const [wasMounted, setWasMounted] = useState(false)
  const isReady = isPublicationReady || (wasMounted && !isOpenBook)

  if (locator && isReady && isPresent && (isFocused || wasMounted)) {
    if (!wasMounted) setWasMounted(true)
    return <Epub key={book.uuid} book={book} format={format} locator={locator} visible={visible} />
  }
  // When its files are missing, the screen closes itself
  if (error && error !== OPEN_FAILED_MISSING_DOWNLOAD)
    return <VoduroOpenFailedView reason={error} onRetry={onRetry} onClose={onClose} />
  return <LoadingView label={(format === 'ebook' && ebookOpenLoadingLabel(book.ebook)) || undefined} />
}

/** Returns the ebook to show beside an audiobook. It doesn't change while the screen is mounted. */
export function useLinkedEbookUuid(
  book: EntryBook & { entryUuid?: string },
  format: BookFormat,
  readEbookUuid: string | undefined,
): string | null {
  const found = format === 'audiobook' ? readEbookUuid || listenReadTarget(book) : null
  const [kept, keep] = useState(found)
  if (!kept && found) keep(found)
  return kept ?? found
}

/** Opens the linked ebook's publication after the delay. Returns its state, and a function that tries again. */
function useLinkedEbookOpening(bookUuid: string, delayMs: number) {
  const dispatch = useAppDispatch()
  const [attempt, setAttempt] = useState(0)
  const [outcome, setOutcome] = useState<{ error: string | null; message?: string } | null>(null)
  useEffect(() => {
    let cancelled = false
    async function open() {
      try {
        await copiesSettled(bookUuid)
        await seedLinkedEbookBeforeOpen(dispatch, bookUuid)
      } catch (error) {
        logger.warn('[media] linked ebook seed skipped', { bookUuid, error: errorText(error) })
      }
      if (cancelled) return
      try {
        const missing = await openEbookBeside(dispatch, bookUuid)
        if (!cancelled)
          setOutcome(missing === null ? { error: null } : { error: 'missing', message: missing })
      } catch (error) {
        logger.warn('[media] linked ebook did not open', { bookUuid, error: errorText(error) })
        if (!cancelled) setOutcome({ error: errorText(error) })
      }
    }
    const timer = setTimeout(() => void open(), attempt ? 0 : delayMs)
    return () => {
      cancelled = true
      clearTimeout(timer)
    }
  }, [bookUuid, delayMs, attempt, dispatch])
  useEffect(() => () => void dispatch(mediaSessionExited({ bookUuid })), [bookUuid, dispatch])
  function retry() {
    setOutcome(null)
    setAttempt(attempt + 1)
  }
  return { opened: outcome?.error === null, error: outcome?.error, message: outcome?.message, retry }
}

export function LinkedEbookVoduro({
  ebookUuid,
  audioBookUuid,
  visible,
  startsInFront,
  onClose,
}: {
  ebookUuid: string
  audioBookUuid: string
  visible: boolean
  /** If false, the player renders first and the ebook is opened later. */
  startsInFront: boolean
  onClose: () => void
}) {
  const { opened, error, message, retry } = useLinkedEbookOpening(ebookUuid, startsInFront ? 0 : 600)
  const { currentData: book } = useGetBookQuery({ uuid: ebookUuid })
  const { currentData: pages } = useGetBookPositionsQuery(
    opened && book ? { bookUuid: ebookUuid, format: 'ebook' } : skipToken,
  )
  const [openedAt] = useState(() => Date.now())
  const seed = useAppSelector(getVoduroSeedLocator)
  const rowLocator = useMemo(() => {
    const place = book?.position ? placeToShow(book.position, openedAt, pages, seed) : pages?.[0]
    // A book with both formats may have been played last
    return book && place && placeIn(book, place, 'ebook', pages)
  }, [book, openedAt, pages, seed])
  const locator = useAppSelector(({ linkedReadalong: sync }) =>
    linkedVoduroLocator({ sync, ebookUuid, rowLocator }),
  )
  const isPresent = useIsNotBackgroundWithGrace(backgroundGraceMs)

  if (book === null) return <BookGone />
  if (error)
    return <VoduroOpenFailedView reason={error} message={message} onRetry={retry} onClose={onClose} />
  if (!book || !opened || !isPresent || !locator)
    return <LoadingView label={ebookOpenLoadingLabel(book?.ebook) ?? undefined} />
  return (
    <Epub
      book={book}
      format="ebook"
      locator={locator}
      visible={visible}
      linkedAudioBookUuid={audioBookUuid}
    />
  )
}
