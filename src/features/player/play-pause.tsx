import { useEffect, useMemo, useState } from 'react'
import { ActivityIndicator, View } from 'react-native'
import { logger } from '#app/core/logging/logger.ts'
import { nativePlayer } from '#app/core/native/native-player.ts'
import { perfMark } from '#app/core/performance/marks.ts'
import type { PlaybackIssue } from '#app/features/playback/playback-slice.ts'
import {
  getCurrentlyPlayingBookUuid,
  getCurrentlyPlayingFormat,
  getCurrentTrack,
  getIsAudioLoading,
  getIsBuffering,
  getIsPlaying,
  getIsPlayingOrStarting,
  getIsStartSearched,
} from '#app/features/playback/selectors.ts'
import { playPressed } from '#app/store/actions.ts'
import { useAppDispatch, useAppSelector } from '#app/store/hooks.ts'
import { Button } from '#app/ui/controls/button.tsx'
import { useHapticsSetting } from '#app/ui/controls/haptics.ts'
import { Icon } from '#app/ui/icons/icon.tsx'
import { useColorTheme } from '#app/ui/theme/color-theme.ts'
import { cn } from '#app/ui/theme/variants.ts'

const tag = '[B74][PlayPause]'
const confirmationMs = 3000

/** Shows the requested state until the player reports a change or an issue, or fails to in time. */
function useOptimisticPlaying(isPlaying: boolean) {
  const issue = useAppSelector(({ playback }) => playback.playbackIssue)
  const [asked, setAsked] = useState<{
    playing: boolean
    reported: boolean
    issue: PlaybackIssue | null
  } | null>(null)
  if (asked && (asked.reported !== isPlaying || (issue && issue !== asked.issue))) setAsked(null)
  useEffect(() => {
    if (!asked) return undefined
    const timer = setTimeout(() => setAsked(null), confirmationMs)
    return () => clearTimeout(timer)
  }, [asked])
  return [
    asked?.playing ?? isPlaying,
    (playing: boolean) => setAsked({ playing, reported: isPlaying, issue }),
  ] as const
}

function usePlayerSnapshot() {
  const isPlaying = useAppSelector(getIsPlaying)
  const isLoading = useAppSelector(getIsAudioLoading)
  const track = useAppSelector(getCurrentTrack)
  const currentBookUuid = useAppSelector(getCurrentlyPlayingBookUuid)
  const currentFormat = useAppSelector(getCurrentlyPlayingFormat)
  return useMemo(
    () => ({
      isPlaying,
      isLoading,
      hasCurrentTrack: track !== null,
      currentTrackRelativeUri: track?.relativeUri,
      currentTrackBookUuid: track?.bookUuid,
      currentTrackFormat: track?.format,
      currentBookUuid,
      currentFormat,
    }),
    [isPlaying, isLoading, track, currentBookUuid, currentFormat],
  )
}

type PlayPauseProps = {
  size?: number
  buttonClassName?: string
  iconClassName?: string
}

export function PlayPause({ size = 24, buttonClassName, iconClassName }: PlayPauseProps) {
  const dispatch = useAppDispatch()
  const { impactAsync } = useHapticsSetting()
  const { foreground } = useColorTheme()
  const snapshot = usePlayerSnapshot()
  const isBuffering = useAppSelector(getIsBuffering)
  const isStartSearched = useAppSelector(getIsStartSearched)
  const [playing, showPlaying] = useOptimisticPlaying(useAppSelector(getIsPlayingOrStarting))

  useEffect(() => {
    logger.info(`${tag} state snapshot`, { ...snapshot, size })
  }, [snapshot, size])

  function pause() {
    void impactAsync('medium')
    logger.info(`${tag} pause pressed`, snapshot)
    if (!snapshot.hasCurrentTrack) return logger.warn('Pause ignored: no current track loaded')
    showPlaying(false)
    void nativePlayer.pause()
  }

  // With an action, so that its listeners can determine the position before the player starts
  function play() {
    void impactAsync('medium')
    perfMark('play')
    logger.warn(`${tag} play pressed`, snapshot)
    if (snapshot.hasCurrentTrack) showPlaying(true)
    dispatch(playPressed({ automaticRewind: true }))
  }

  const spinner = <ActivityIndicator aria-hidden color={foreground} size={size >= 40 ? 'large' : 'small'} />
  if (snapshot.isLoading)
    return (
      <View
        role="progressbar"
        accessibilityLabel="Loading audio"
        className={cn('items-center justify-center', buttonClassName)}
        style={!buttonClassName && { width: size, height: size }}
      >
        {spinner}
      </View>
    )
  return (
    <Button
      variant="ghost"
      size="icon"
      accessibilityLabel={playing ? 'Pause' : 'Play'}
      className={buttonClassName}
      onPress={playing ? pause : play}
    >
      {playing && (isBuffering || isStartSearched) ? (
        spinner
      ) : (
        <Icon name={playing ? 'pause.fill' : 'play.fill'} size={size} className={iconClassName} />
      )}
    </Button>
  )
}
