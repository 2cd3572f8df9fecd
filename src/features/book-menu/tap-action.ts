import { useMemo } from 'react'
import { defaultPreferences } from '#app/core/preferences/default-preferences.ts'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { type BookTapAction, resolveBookTap } from '#app/features/library/open-targets.ts'
import { openListenSession, openReadSession } from '#app/features/navigation/open-media.ts'
import { useTabRouter } from '#app/features/navigation/tab-router.ts'
import { useAppSelector } from '#app/store/hooks.ts'
import { preferenceEndpoints } from '#app/store/preference-endpoints.ts'
import type { RootState } from '#app/store/types.ts'

const selectPreferences = preferenceEndpoints.endpoints.getGlobalPreferences.select()
const preferencesOf = (state: RootState) => selectPreferences(state).data ?? defaultPreferences

/** Returns what a tap on a book in a list or on a shelf does. */
export function useBookTapAction(book: EntryBook) {
  const { tabPush } = useTabRouter()
  // No query hook: the tabs keep the preferences loaded, and one subscription per cell would slow down scrolling
  const openDownloadedOnTap = useAppSelector((state) => preferencesOf(state).openDownloadedOnTap)
  const readaloudTapOpensIn = useAppSelector((state) => preferencesOf(state).readaloudTapOpensIn)
  return useMemo(() => {
    const action: BookTapAction = openDownloadedOnTap
      ? resolveBookTap(book, readaloudTapOpensIn)
      : { kind: 'details' }
    const onLongPressDetails = () => tabPush(`book/${book.uuid}`)
    function onPress() {
      if (action.kind === 'details') return onLongPressDetails()
      const { mode, bookUuid, format } = action
      const open = mode === 'read' ? openReadSession : openListenSession
      open({ bookUuid, format })
    }
    return { action, onPress, onLongPressDetails }
  }, [book, openDownloadedOnTap, readaloudTapOpensIn, tabPush])
}
