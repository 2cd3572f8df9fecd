import { useIsFocused, useNavigation, useRoute, useRouter } from 'expo-router'
import { useCallback, useEffect, useRef, useState } from 'react'
import { logger } from '#app/core/logging/logger.ts'
import { entryHoldsCopy } from '#app/features/library/downloaded-formats.ts'
import { useListRecentlyEngagedBooksQuery } from '#app/features/library/index-endpoints.ts'
import {
  HOME_HREF,
  LIBRARY_HREF,
  resolveLandingHref,
  resolveLaunchResume,
} from '#app/features/navigation/landing-choice.ts'
import { useLaunchLinkArrived } from '#app/features/navigation/launch-link.ts'
import { openListenSession, openReadSession } from '#app/features/navigation/open-media.ts'
import { useDididevIdozur } from '#app/features/whats-new/whats-new.ts'
import { useAppSelector } from '#app/store/hooks.ts'
import {
  useGetGlobalPreferencesQuery,
  useUpdateGlobalPreferenceMutation,
} from '#app/store/preference-endpoints.ts'

/** The longest time that the app waits before it decides. */
const guardMs = 8000

/** Returns a function that removes the landing page, under which the tabs are. */
function useLandingMove() {
  const navigation = useNavigation()
  const router = useRouter()
  const { key } = useRoute()
  return useCallback(
    (href: string) => {
      const state = navigation.getState()
      const index = state?.routes.findIndex((route) => route.key === key) ?? -1
      if (!state || index < 1) {
        logger.warn('[launch] no tab tree beneath the root route; replacing')
        router.replace(href)
        return
      }
      // Before the tabs are visible, and without a step back to their first one
      const tabs = state.routes[0]!.state?.key
      if (index === state.index && href === LIBRARY_HREF && tabs)
        navigation.dispatch({ type: 'REPLACE', payload: { name: 'library' }, target: tabs })
      navigation.dispatch({ type: 'POP', payload: { count: 1 }, source: key, target: state.key })
    },
    [navigation, router, key],
  )
}

function LandOnExistingTabs({ href }: { href: string }) {
  const land = useLandingMove()
  const landed = useRef(false)
  useEffect(() => {
    if (landed.current) return
    landed.current = true
    land(href)
  }, [land, href])
  return null
}

/** The start page: decides once which tab to open, and whether to open the last book again. */
export function RootIndex() {
  const onTop = useIsFocused()
  const navigation = useNavigation()
  const linkArrived = useLaunchLinkArrived()
  const { patchNotesVisible } = useDididevIdozur()
  const preferences = useGetGlobalPreferencesQuery()
  const books = useListRecentlyEngagedBooksQuery(undefined)
  // At every start the player loads its last book again, paused, though the user may have read since
  const playing = useAppSelector(({ playback }) =>
    playback.isPlaying ? playback.currentlyPlayingBookUuid : null,
  )
  const playingFormat = useAppSelector((state) => state.playback.currentlyPlayingFormat)
  const [updatePreference] = useUpdateGlobalPreferenceMutation()
  const land = useLandingMove()
  const decided = useRef(false)
  const [leftTop, setLeftTop] = useState(false)
  const [timedOut, setTimedOut] = useState(false)

  const settings = preferences.data
  const engaged = books.data
  const href = settings ? resolveLandingHref(settings) : HOME_HREF
  const resume =
    settings &&
    engaged &&
    resolveLaunchResume({
      audioSession:
        playing && playingFormat && playingFormat !== 'ebook'
          ? { bookUuid: playing, format: playingFormat }
          : null,
      openMediaSession: settings.openMediaSession,
      isFinished: (uuid) =>
        engaged.some((book) => entryHoldsCopy(book, uuid) && book.status?.name === 'Completed'),
      readaloudOpensIn: settings.readaloudTapOpensIn,
    })
  const yielded = leftTop || linkArrived
  const failed = preferences.isError || books.isError
  const gaveUp = failed || timedOut

  useEffect(() => {
    if (!onTop && !decided.current) setLeftTop(true)
  }, [onTop])

  useEffect(() => {
    if (failed)
      logger.error('[launch] landing without resume: a launch query failed', {
        preferencesFailed: preferences.isError,
        booksFailed: books.isError,
        booksError: books.error,
      })
  }, [failed, preferences.isError, books.isError, books.error])

  useEffect(() => {
    if (patchNotesVisible || yielded || gaveUp || !onTop || !resume || decided.current) return
    decided.current = true
    if (settings.openMediaSession) void updatePreference({ name: 'openMediaSession', value: null })
    land(href)
    const { surface, bookUuid, format } = resume
    if (surface === 'read') openReadSession({ bookUuid, format })
    else openListenSession({ bookUuid, format })
  })

  const hasPreferences = settings !== undefined
  const hasBooks = engaged !== undefined
  const hasResumeTarget = Boolean(resume)
  useEffect(() => {
    if (patchNotesVisible || yielded || decided.current) return
    const timer = setTimeout(() => {
      if (decided.current) return
      logger.error('[launch] landing without resume: still undecided', {
        hasPreferences,
        hasBooks,
        hasResumeTarget,
        onTop,
        stack: navigation.getState()?.routes.map(({ name }) => name),
      })
      setTimedOut(true)
    }, guardMs)
    return () => clearTimeout(timer)
  }, [patchNotesVisible, yielded, hasPreferences, hasBooks, hasResumeTarget, onTop, navigation])

  if (patchNotesVisible) return null
  if (yielded) return <LandOnExistingTabs href={linkArrived ? HOME_HREF : href} />
  const undecided = !hasPreferences || !hasBooks || hasResumeTarget
  return undecided && !gaveUp ? null : <LandOnExistingTabs href={href} />
}
