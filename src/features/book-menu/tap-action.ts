import { useMemo } from 'react'
import { defaultPreferences } from '#app/core/preferences/default-preferences.ts'
import type { EntrySource } from '#app/database/entries/entry-books.ts'
import type { BookFormat } from '#app/database/schema.ts'
import { type OpenMode, useDownloadedFormats } from '#app/features/library/action-model.ts'
import type { WithFormatRows } from '#app/features/library/downloaded-formats.ts'
import { isTakenFrom } from '#app/features/library/format-rows.ts'
import { openListenSession, openReadSession } from '#app/features/navigation/open-media.ts'
import { useTabRouter } from '#app/features/navigation/tab-router.ts'
import { useAppSelector } from '#app/store/hooks.ts'
import { preferenceEndpoints } from '#app/store/preference-endpoints.ts'
import type { RootState } from '#app/store/types.ts'

/** `bookUuid` is set when a linked copy opens instead of the book itself. */
export type BookTapAction =
  | { kind: 'details' }
  | { kind: 'open'; mode: OpenMode; format: BookFormat; bookUuid?: string }
type CopyDownload = { format: BookFormat; bookUuid: string }
type TappedBook = WithFormatRows & { uuid: string; sources?: readonly EntrySource[] }

const TAP_ORDER = ['readaloud', 'audiobook', 'ebook'] as const

function resolveBookTap({
  downloadedFormats,
  openDownloadedOnTap,
  readaloudTapOpensIn,
  entryDownloaded = [],
}: {
  downloadedFormats: readonly BookFormat[]
  openDownloadedOnTap: boolean
  readaloudTapOpensIn: OpenMode
  entryDownloaded?: readonly CopyDownload[]
}): BookTapAction {
  if (!openDownloadedOnTap) return { kind: 'details' }
  const modes = { readaloud: readaloudTapOpensIn, audiobook: 'listen', ebook: 'read' } as const
  const own = TAP_ORDER.find((format) => downloadedFormats.includes(format))
  if (own) return { kind: 'open', mode: modes[own], format: own }
  const [linked] = TAP_ORDER.flatMap((format) => entryDownloaded.filter((copy) => copy.format === format))
  return linked ? { kind: 'open', mode: modes[linked.format], ...linked } : { kind: 'details' }
}

const linkedCopyDownloads = ({ uuid, sources = [] }: TappedBook): CopyDownload[] =>
  sources
    .filter((copy) => copy.bookUuid !== uuid)
    .flatMap((copy) =>
      TAP_ORDER.filter(
        (format) =>
          copy[`${format}DownloadStatus`] === 'DOWNLOADED' &&
          (format !== 'readaloud' || copy.readaloudStatus === 'ALIGNED') &&
          isTakenFrom(sources, format, copy.bookUuid),
      ).map((format) => ({ format, bookUuid: copy.bookUuid })),
    )

const selectPreferences = preferenceEndpoints.endpoints.getGlobalPreferences.select()
const preferencesOf = (state: RootState) => selectPreferences(state).data ?? defaultPreferences

/** Returns what a tap on a book in a list or on a shelf does. */
export function useBookTapAction(book: TappedBook) {
  const { tabPush } = useTabRouter()
  const downloadedFormats = useDownloadedFormats(book)
  // No query hook: the tabs keep the preferences loaded, and one subscription per cell would slow down scrolling
  const openDownloadedOnTap = useAppSelector((state) => preferencesOf(state).openDownloadedOnTap)
  const readaloudTapOpensIn = useAppSelector((state) => preferencesOf(state).readaloudTapOpensIn)
  return useMemo(() => {
    const entryDownloaded = linkedCopyDownloads(book)
    const action = resolveBookTap({
      downloadedFormats: downloadedFormats.filter((format) =>
        isTakenFrom(book.sources ?? [], format, book.uuid),
      ),
      openDownloadedOnTap,
      readaloudTapOpensIn,
      entryDownloaded,
    })
    const onLongPressDetails = () => tabPush(`book/${book.uuid}`)
    const onPress = () => {
      if (action.kind === 'details') return onLongPressDetails()
      const open = action.mode === 'read' ? openReadSession : openListenSession
      open({ bookUuid: action.bookUuid ?? book.uuid, format: action.format })
    }
    return { action, onPress, onLongPressDetails }
  }, [book, downloadedFormats, openDownloadedOnTap, readaloudTapOpensIn, tabPush])
}
