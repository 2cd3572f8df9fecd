import { useEffect, useMemo, useRef, useState } from 'react'
import { deferUntilSettled } from '#app/core/idle.ts'
import { logger } from '#app/core/logging/logger.ts'
import {
  hasHomeScreenWidgets,
  stageWidgetCovers,
  writeLibrarySnapshot,
  writeWidgetSnapshot,
} from '#app/core/native/absent-features.ts'
import type { LibraryEntry } from '#app/database/entries/library-entries.ts'
import { type CoverAuth, coverCredentialEndpoints } from '#app/features/covers/credentials.ts'
import { drainWidgetDiagnostics } from '#app/features/diagnostics/widget-diagnostics.ts'
import {
  useGetListeningSecondsQuery,
  useGetSessionAuthorsQuery,
  useListLibrarySnapshotBooksQuery,
  useListReadingSessionsQuery,
} from '#app/features/library/index-endpoints.ts'
import { useGetWidgetListsQuery } from '#app/features/library/list-endpoints.ts'
import { getCurrentlyPlayingBookUuid } from '#app/features/playback/selectors.ts'
import { useListRecentHighlightsQuery } from '#app/features/reader/contents/endpoints.ts'
import { midnightOf } from '#app/lib/time/days.ts'
import { dataDirectory } from '#app/platform/storage/folders.ts'
import { useAppDispatch, useAppSelector } from '#app/store/hooks.ts'
import { useGetGlobalPreferencesQuery } from '#app/store/preference-endpoints.ts'
import { buildLibrarySnapshot, librarySnapshotSignature } from './library-snapshot.ts'
import { usePublishOnChange } from './use-publish-on-change.ts'
import {
  resolveWidgetCovers,
  widgetCoverServers,
  widgetCoversSignature,
  widgetCoverUuids,
} from './widget-covers.ts'
import {
  buildWidgetSnapshot,
  WIDGET_BOOK_LIMIT,
  type WidgetSnapshot,
  widgetSnapshotSignature,
} from './widget-snapshot.ts'

/** Always the same array, so that nothing is computed again. */
const none: never[] = []
const sessionWindowMs = 35 * 24 * 3_600_000
const highlightLimit = 5
const authorLimit = 6

/** Skips queries that only widgets need on platforms without them. */
const forWidgets = () => ({ skip: !hasHomeScreenWidgets() })

/** Updates the list of books that the user can choose for a widget. */
export function useLibrarySnapshot(): void {
  const { data: rows = none } = useListLibrarySnapshotBooksQuery(undefined, forWidgets())
  const snapshot = useMemo(() => buildLibrarySnapshot(rows), [rows])
  const signature = useMemo(() => librarySnapshotSignature(snapshot), [snapshot])
  usePublishOnChange(
    signature,
    () => writeLibrarySnapshot(JSON.stringify(snapshot)),
    'Failed to write library snapshot',
  )
}

/** Returns everything that widgets show, and the books in it. */
function useWidgetSnapshot(progressBooks: readonly LibraryEntry[]) {
  const [sinceEpochMs] = useState(() => midnightOf(Date.now()) - sessionWindowMs)
  const { data: lists = none } = useGetWidgetListsQuery({ booksPerList: WIDGET_BOOK_LIMIT }, forWidgets())
  const { data: sessions = none } = useListReadingSessionsQuery({ sinceEpochMs }, forWidgets())
  const { data: highlights = none } = useListRecentHighlightsQuery({ limit: highlightLimit }, forWidgets())
  const { data: sessionAuthors } = useGetSessionAuthorsQuery({ limit: authorLimit }, forWidgets())
  const goalMinutes = useGetGlobalPreferencesQuery().data?.readingGoalMinutes ?? null
  const currentSessionUuid = useAppSelector(getCurrentlyPlayingBookUuid)

  // A row of a list takes precedence over that of a book in progress
  const books = useMemo(
    () =>
      new Map([...progressBooks, ...lists.flatMap((list) => list.books)].map((book) => [book.uuid, book])),
    [lists, progressBooks],
  )
  const uuids = useMemo(
    () =>
      [...books.values()]
        .filter(({ audiobook, readaloud }) => audiobook ?? readaloud)
        .map(({ uuid }) => uuid)
        .toSorted(),
    [books],
  )
  const { data: durations } = useGetListeningSecondsQuery({ uuids }, forWidgets())

  const snapshot = useMemo(
    () =>
      buildWidgetSnapshot({
        progressBooks,
        lists,
        sessions,
        highlights,
        goalMinutes,
        currentSessionUuid,
        sessionAuthors,
        durations,
      }),
    [progressBooks, lists, sessions, highlights, goalMinutes, currentSessionUuid, sessionAuthors, durations],
  )
  return { snapshot, books }
}

function logSnapshot({
  continueItems,
  currentlyReading,
  recent,
  lists,
  highlights,
  authors,
  stats,
}: WidgetSnapshot) {
  logger.info('[widgets] snapshot', {
    continue: continueItems.length,
    reading: currentlyReading.length,
    recent: recent.length,
    highlights: highlights.length,
    authors: authors.mostRead.length,
    lists: lists.map(({ name, count, books }) => `${name}:${books.length}/${count}`),
    streak: stats.streakDays,
    today: stats.todayMinutes,
  })
}

/** Tells the device which covers to download for the widgets, and the credentials of their servers. */
function useWidgetCovers(snapshot: WidgetSnapshot, books: ReadonlyMap<string, LibraryEntry>): void {
  const dispatch = useAppDispatch()
  const shown = useMemo(
    () => [...widgetCoverUuids(snapshot)].flatMap((uuid) => books.get(uuid) ?? []),
    [snapshot, books],
  )
  const signature = useMemo(() => widgetCoversSignature(shown), [shown])
  const staged = useRef<string>(undefined)
  useEffect(() => {
    if (!hasHomeScreenWidgets() || signature === staged.current) return
    return deferUntilSettled(async () => {
      staged.current = signature
      try {
        const auth = new Map<string, CoverAuth>()
        for (const serverUuid of widgetCoverServers(shown)) {
          const { getServerCoverAuth } = coverCredentialEndpoints.endpoints
          const { data } = await dispatch(getServerCoverAuth.initiate({ serverUuid }, { subscribe: false }))
          if (data) auth.set(serverUuid, data)
        }
        await stageWidgetCovers(resolveWidgetCovers({ books: shown, dataDirectory, auth }))
        await drainWidgetDiagnostics()
      } catch (error) {
        logger.warn('Failed to stage widget covers', error)
      }
    })
  }, [dispatch, shown, signature])
}

export function useWidgets(progressBooks: readonly LibraryEntry[]): void {
  const { snapshot, books } = useWidgetSnapshot(progressBooks)
  usePublishOnChange(
    widgetSnapshotSignature(snapshot),
    () => {
      logSnapshot(snapshot)
      return writeWidgetSnapshot(JSON.stringify(snapshot))
    },
    'Failed to write widget snapshot',
  )
  useWidgetCovers(snapshot, books)
}
