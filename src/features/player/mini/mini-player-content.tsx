import { clamp } from 'es-toolkit/math'
import { memo } from 'react'
import { logger } from '#app/core/logging/logger.ts'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import type { BookFormat } from '#app/database/schema.ts'
import { openListenSession } from '#app/features/navigation/open-media.ts'
import { audioChapterTiming, getChapterState } from '#app/features/playback/chapters.ts'
import { NO_RECORDINGS, NOT_RECORDED_YET, type PlaybackIssue } from '#app/features/playback/playback-slice.ts'
import {
  getCurrentTrack,
  getCurrentTrackIndex,
  getPlaybackRate,
  getPosition,
} from '#app/features/playback/selectors.ts'
import { formatTime } from '#app/features/playback/time-labels.ts'
import { usePlaybackClockSelector } from '#app/features/playback/use-clock.ts'
import { findCurrentChapter, useBookChapters } from '#app/features/player/book-chapters.ts'
import { PlayPause } from '#app/features/player/play-pause.tsx'
import { type SeekBarScope, useSeekBarModel } from '#app/features/player/seek-bar-model.ts'
import { SkipButton } from '#app/features/player/skip-button.tsx'
import { useTallSession } from '#app/features/player/tall-session.ts'
import { isRetractableCause } from '#app/features/sources/health/use-book-server-status.ts'
import { useAppSelector } from '#app/store/hooks.ts'
import { useAnnouncement } from '#app/ui/accessibility/announce.ts'
import { ProgressBar } from '#app/ui/messages/progress-bar.tsx'
import { WavyProgress } from '#app/ui/messages/wavy-progress.tsx'
import { BAR_PLAY_BUTTON } from '#app/ui/theme/platform-classes.ts'
import { BarFrame, BESIDE_PLAY, BusyControl } from './bar-frame.tsx'
import { NarrationBar } from './narration-bar.tsx'

type MiniPlayerProps = {
  book: EntryBook
  format: BookFormat
  /** Narration audio is being generated for the book. */
  generating?: boolean
  seekBar?: SeekBarScope
  onOpen?: () => void
  /** The bar controls the device's voice. */
  narration?: boolean
  swipeToStop?: boolean
  /** False while the bar is off the screen, where the time needn't go on. */
  live?: boolean
}

/** Returns whether the issue is why nothing is heard. Audio that has arrived plays on while its server is down. */
const silencesPlayer = ({ cause }: PlaybackIssue, isPlaying: boolean) =>
  [NO_RECORDINGS, NOT_RECORDED_YET].includes(cause) ||
  cause.startsWith('player-') ||
  (!isPlaying && isRetractableCause(cause))

/** The chapter being heard and the time in it; the track's, for a book without chapters. */
function useChapterProgress(book: EntryBook, format: BookFormat, live: boolean) {
  const position = usePlaybackClockSelector(getPosition, live)
  const track = useAppSelector(getCurrentTrack)
  const trackIndex = useAppSelector(getCurrentTrackIndex)
  const rate = useAppSelector(getPlaybackRate)
  const model = useBookChapters(book, format)
  const { chapters, listChapters, cumulativeTrackOffsets, totalDurationSeconds: total } = model

  const state = getChapterState(
    chapters,
    total > 0 ? ((cumulativeTrackOffsets[trackIndex] ?? 0) + position) / total : 0,
  )
  const timing = audioChapterTiming(state)
  const length = timing.durationSeconds || (track?.duration ?? 0)
  const elapsed = timing.durationSeconds ? timing.elapsedSeconds : clamp(position, 0, length)
  const listed = listChapters[findCurrentChapter(model, track?.relativeUri, position, 0)]
  return {
    title: listed?.title ?? state.chapterTitle ?? book.title,
    // Prevents rounding errors from showing the previous second
    time: `${formatTime(elapsed + 1e-6, rate)} / ${formatTime(length, rate)}`,
    fraction: length ? elapsed / length : 0,
  }
}

const AudioControls = memo(function AudioControls({
  bookUuid,
  format,
}: {
  bookUuid: string
  format: BookFormat
}) {
  const logPress = (name: string) => (seconds: number) =>
    logger.info(`[MiniPlayer] ${name} pressed`, { seconds, bookUuid, format })
  return (
    <>
      <SkipButton direction="backward" size={28} className={BESIDE_PLAY} onSkip={logPress('rewind')} />
      <PlayPause {...BAR_PLAY_BUTTON} />
      <SkipButton direction="forward" size={28} className={BESIDE_PLAY} onSkip={logPress('fast-forward')} />
    </>
  )
})

function AudioBar({ book, format, seekBar: scope = 'off', onOpen, live = true }: MiniPlayerProps) {
  const split = useTallSession()
  const { title, time, fraction } = useChapterProgress(book, format, live)
  const seekBar = useSeekBarModel({ book, format, scope, live })
  const issue = useAppSelector(({ playback: { playbackIssue, isPlaying } }) =>
    playbackIssue?.bookUuid === book.uuid && silencesPlayer(playbackIssue, isPlaying) ? playbackIssue : null,
  )
  // The time that it replaces isn't read out by itself
  useAnnouncement(live ? issue?.message : undefined)
  const lacksRecordings = issue?.cause === NO_RECORDINGS
  const hasAudio = format !== 'ebook' && !lacksRecordings

  function open() {
    if (split?.enabled) return split.goListen()
    if (!hasAudio) return
    if (onOpen) onOpen()
    else openListenSession({ bookUuid: book.uuid, format })
  }
  return (
    <BarFrame
      book={book}
      title={title}
      subtitle={issue?.message ?? time}
      subtitleLines={issue ? 2 : 1}
      button={{ onPress: open, accessibilityHint: 'Opens the full player' }}
      controls={hasAudio && <AudioControls bookUuid={book.uuid} format={format} />}
      underText={hasAudio && seekBar.kind === 'hidden' && <WavyProgress fraction={fraction} />}
      seekBar={
        !lacksRecordings &&
        seekBar.kind !== 'hidden' && <ProgressBar variant="ios" {...seekBar.sliderProps} />
      }
    />
  )
}

/** The mini player's bar, wherever it is placed: floating over the app, docked in the reader, or in a transition. */
export function MiniPlayerContent(props: MiniPlayerProps) {
  const { book, narration, generating, onOpen, swipeToStop = false } = props
  if (narration) return <NarrationBar book={book} onOpen={onOpen} swipeToStop={swipeToStop} />
  if (!generating) return <AudioBar {...props} />
  return (
    <BarFrame
      book={book}
      title={book.title}
      subtitle="Preparing narration…"
      button={{ accessibilityLabel: `Generating audio for ${book.title}` }}
      controls={<BusyControl label="Preparing narration" />}
    />
  )
}
