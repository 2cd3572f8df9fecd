import { useCallback, useEffect, useRef } from 'react'
import { useStore } from 'react-redux'
import { deferUntilSettled } from '#app/core/idle.ts'
import { nativePlayer } from '#app/core/native/native-player.ts'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { hydratesAudioManifest } from '#app/database/servers/provider-facts.ts'
import { isFennowMode } from '#app/features/playback/listening-modes.ts'
import { createMediaSessionOpenRequest } from '#app/features/playback/open-request.ts'
import { bookOpened } from '#app/features/playback/playback-slice.ts'
import {
  getCurrentTrack,
  getIsPlayingOrStarting,
  getPlaybackRate,
  getSkipBackwardSeconds,
  getSkipForwardSeconds,
} from '#app/features/playback/selectors.ts'
import type { AudioFormat } from '#app/features/playback/track-records.ts'
import { useSpeedPreference } from '#app/features/playback/use-audio-scope.ts'
import { PlaybackIssueBanner } from '#app/features/player/playback-issue-banner.tsx'
import { useMediaSessionOpen } from '#app/features/player/use-media-session-open.ts'
import { useListServersQuery } from '#app/features/sources/server-endpoints.ts'
import { useHydrateAudioManifest } from '#app/features/sources/use-hydrate-audio-manifest.ts'
import { splitTimeFragment } from '#app/lib/publication/time-fragments.ts'
import { playerTrackChanged, playPressed } from '#app/store/actions.ts'
import { useAppDispatch, useAppSelector } from '#app/store/hooks.ts'
import { useGetGlobalPreferencesQuery } from '#app/store/preference-endpoints.ts'
import type { RootState } from '#app/store/types.ts'
import { useScreenKeys } from '#app/ui/layout/screen-keys.ts'
import { useLeavePlayer } from './leave-player.ts'
import { ListenPlayerView } from './listen-player-view.tsx'
import type { ListenTabKey } from './listen-tabs.tsx'
import { useListenViewModel } from './listen-view-model.ts'

type ListenPanelProps = {
  uuid: string
  format: AudioFormat
  autoPlay?: boolean
  seekToHref?: string
  /** The listen pane is the one in front. */
  active: boolean
  /** The panel sits inside the media screen. */
  embedded?: boolean
  /** The caller opens the session itself. */
  sessionManagedExternally?: boolean
  onClose: () => void
  onSwipeDown: () => void
  /** Shows the Read button in the player. */
  onReadTap?: () => void
  initialTab?: ListenTabKey
}

/** Completes the tracks and chapters of a server's audiobook once the screen has settled. */
function useManifestHydration(book: EntryBook | null | undefined) {
  const { data: servers } = useListServersQuery()
  const { hydrate } = useHydrateAudioManifest()
  const uuid = book?.audiobook ? book.uuid : null
  const provider = servers?.find((server) => server.uuid === book?.serverUuid)?.provider
  useEffect(
    () =>
      uuid && hydratesAudioManifest(provider) ? deferUntilSettled(() => hydrate(uuid, provider)) : undefined,
    [uuid, provider, hydrate],
  )
}

function useCloseAtEnd(uuid: string, onClose: () => void) {
  const nonce = useAppSelector(({ playback }) => playback.endedNonce)
  const endedBookUuid = useAppSelector(({ playback }) => playback.endedBookUuid)
  const seen = useRef(nonce)
  useEffect(() => {
    if (nonce === seen.current) return
    seen.current = nonce
    if (endedBookUuid === uuid) onClose()
  }, [nonce, endedBookUuid, uuid, onClose])
}

function usePlayerKeys(active: boolean) {
  const store = useStore<RootState>()
  useScreenKeys(
    {
      ' ': () => {
        if (getIsPlayingOrStarting(store.getState())) void nativePlayer.pause()
        else if (getCurrentTrack(store.getState())) store.dispatch(playPressed({ automaticRewind: true }))
      },
      ArrowLeft: () => void nativePlayer.seekBy(-getSkipBackwardSeconds(store.getState())),
      ArrowRight: () => void nativePlayer.seekBy(getSkipForwardSeconds(store.getState())),
    },
    active,
  )
}

function IssueBanner({ bookUuid }: { bookUuid: string }) {
  const leavePlayer = useLeavePlayer()
  const issue = useAppSelector(({ playback }) => playback.playbackIssue)
  if (issue?.bookUuid !== bookUuid) return null
  const { message, serverUuid } = issue
  return (
    <PlaybackIssueBanner
      message={message}
      onPress={serverUuid ? () => leavePlayer(`server-detail/${serverUuid}`) : undefined}
    />
  )
}

/** The listen side of the media screen. */
export function ListenPanel(props: ListenPanelProps) {
  const { uuid, format, autoPlay, seekToHref, active, embedded = false, onClose, onReadTap } = props
  const dispatch = useAppDispatch()
  const model = useListenViewModel({ uuid, format })
  const { book, chapters } = model
  const currentSpeed = useAppSelector(getPlaybackRate)
  const { setSpeed } = useSpeedPreference(uuid)
  const fennowMode = isFennowMode(useGetGlobalPreferencesQuery().data)

  const request = createMediaSessionOpenRequest({
    bookUuid: uuid,
    format,
    surface: 'listen',
    autoPlay,
    seekToHref,
  })
  useMediaSessionOpen(request, (open) => dispatch(bookOpened(open)), active, props.sessionManagedExternally)
  useManifestHydration(book)
  useCloseAtEnd(uuid, onClose)
  usePlayerKeys(active)

  const seekToChapter = useCallback(
    (index: number) => {
      const chapter = chapters[index]
      if (!chapter) return
      const { baseHref, seconds } = splitTimeFragment(chapter.href)
      dispatch(playerTrackChanged({ relativeUri: baseHref, position: seconds }))
    },
    [chapters, dispatch],
  )

  if (!book) return null
  return (
    <ListenPlayerView
      book={book}
      model={model}
      showChapterNavigation={format === 'readaloud' || chapters.length > 1}
      fennowMode={fennowMode}
      currentSpeed={currentSpeed}
      onSetSpeed={setSpeed}
      onSeekToChapter={seekToChapter}
      onClose={onClose}
      onSwipeDown={props.onSwipeDown}
      banner={<IssueBanner bookUuid={uuid} />}
      nativeHeader={embedded ? { front: active, onReadTap } : undefined}
      initialTab={props.initialTab}
    />
  )
}
