import { skipToken } from '@reduxjs/toolkit/query'
import { clamp } from 'es-toolkit/math'
import { type ComponentProps, useEffect, useMemo, useState } from 'react'
import { perfMark } from '#app/core/performance/marks.ts'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import type { BookFormat } from '#app/database/schema.ts'
import { useGetBookPositionsQuery } from '#app/features/library/book-endpoints.ts'
import { audioChapterTiming, getChapterState, resolveTrackSeek } from '#app/features/playback/chapters.ts'
import { audioPositionChanged } from '#app/features/playback/playback-slice.ts'
import {
  getBufferedPosition,
  getCurrentTrack,
  getCurrentTrackIndex,
  getPlaybackRate,
  getPosition,
  getTracks,
} from '#app/features/playback/selectors.ts'
import { useTextChapters } from '#app/features/playback/text-chapters.ts'
import { formatTime } from '#app/features/playback/time-labels.ts'
import { usePlaybackClockSelector } from '#app/features/playback/use-clock.ts'
import { resolveBookToc } from '#app/lib/publication/toc.ts'
import {
  miniPlayerSliderChapterPositionChanged,
  playerPositionSeeked,
  playerTrackChanged,
} from '#app/store/actions.ts'
import { useAppDispatch, useAppSelector } from '#app/store/hooks.ts'
import type { ProgressBar } from '#app/ui/messages/progress-bar.tsx'
import { useBookChapters } from './book-chapters.ts'

export type SeekBarScope = 'off' | 'chapter' | 'book'
type SeekSliderProps = ComponentProps<typeof ProgressBar>
export type SeekBarModel =
  | { kind: 'audio'; sliderProps: SeekSliderProps }
  | ({ kind: 'ebook'; chapterTitle: string | null; sliderProps: SeekSliderProps } & Record<
      'startLabel' | 'endLabel' | 'percentLabel',
      string
    >)
  | { kind: 'hidden' }
type SeekBarInput = {
  book: EntryBook | null | undefined
  format: BookFormat
  scope: SeekBarScope
  totalProgression?: number
  /** False while the bar is off the screen. */
  live?: boolean
}

const audioStepSeconds = 15
const heldPageMs = 8000

/**
 * Returns the page that contains the position, as the reader counts pages. The page list is sorted, and slightly
 * rounded.
 */
export const positionIndexForProgression = (
  progressions: readonly (number | undefined)[],
  target = 0,
): number =>
  Math.max(
    0,
    progressions.findLastIndex((start = 0) => start <= target + 1e-6),
  )

function seekPercentLabel(
  place:
    | { frame: 'chapter'; value: number; pagesInChapter: number }
    | { frame: 'book'; value: number; lastIndex: number; totalProgression?: number },
): string {
  const fraction =
    place.frame === 'chapter'
      ? place.pagesInChapter > 0
        ? place.value / place.pagesInChapter
        : 1
      : (place.totalProgression ?? (place.lastIndex > 0 ? place.value / place.lastIndex : 0))
  return `${Math.round(fraction * 100)}% of ${place.frame}`
}

/**
 * The value under the finger while a drag is under way, and what the bar showed when that began. The audio can go on to the
 * next chapter meanwhile.
 */
export function useDrag<Shown>() {
  const [drag, setDrag] = useState<{ shown: Shown; preview?: number }>()
  return {
    ...drag,
    handlersFor: (shown: Shown) => ({
      onPanStart: () => setDrag({ shown }),
      onProgressChange: (preview: number) => setDrag((begun) => ({ shown, ...begun, preview })),
      onPanStop: () => setDrag(undefined),
    }),
  }
}

/** Returns a function that moves the player to a second of one of its files. */
export function useSeek() {
  const dispatch = useAppDispatch()
  const playing = useAppSelector(getCurrentTrack)?.relativeUri
  return (relativeUri: string | undefined, position: number) => {
    perfMark('seek')
    if (relativeUri === playing) {
      dispatch(audioPositionChanged({ position }))
      dispatch(playerPositionSeeked({ progress: position }))
    } else if (relativeUri) dispatch(playerTrackChanged({ relativeUri, position }))
  }
}

function useAudioSeekBar({ book, format, scope, live = true }: SeekBarInput): SeekBarModel | null {
  const seek = useSeek()
  const shown = format !== 'ebook' && scope !== 'off'
  const {
    chapters,
    cumulativeTrackOffsets: offsets,
    totalDurationSeconds: total,
  } = useBookChapters(book, format)
  const tracks = useAppSelector(getTracks)
  const rate = useAppSelector(getPlaybackRate)
  const position = usePlaybackClockSelector(getPosition, shown && live)
  const currentIndex = useAppSelector(getCurrentTrackIndex)
  const buffered = usePlaybackClockSelector(getBufferedPosition, shown && live)
  const drag = useDrag<{ origin: number; stop: number }>()
  if (!shown || total <= 0) return null

  const offset = offsets[currentIndex] ?? 0
  const timing = audioChapterTiming(getChapterState(chapters, (offset + position) / total))
  const inChapter = scope === 'chapter' && timing.durationSeconds > 0
  const playing = inChapter
    ? { origin: offset + position - timing.elapsedSeconds, stop: timing.durationSeconds }
    : { origin: 0, stop: total }
  const { origin, stop } = drag.shown ?? playing
  const progress = clamp(drag.preview ?? offset + position - origin, 0, stop)
  return {
    kind: 'audio',
    sliderProps: {
      ...drag.handlersFor(playing),
      start: 0,
      stop,
      step: audioStepSeconds,
      progress,
      buffered: clamp(offset + buffered - origin, 0, stop),
      onProgressCommit(value) {
        const { trackIndex, positionInTrack } = resolveTrackSeek(offsets, origin + value)
        seek(tracks[trackIndex]?.relativeUri, positionInTrack)
      },
      accessibilityLabel: inChapter ? 'Position in chapter' : 'Position in book',
      accessibilityValueText: `${formatTime(progress, rate)} of ${formatTime(stop, rate)}`,
    },
  }
}

/** Keeps showing a chosen page until the reader is there, or for a limited time. */
function useHeldPage(liveIndex: number) {
  const [held, setHeld] = useState<number | null>(null)
  if (held !== null && Math.abs(held - liveIndex) <= 1) setHeld(null)
  useEffect(() => {
    if (held === null) return undefined
    const timer = setTimeout(() => setHeld(null), heldPageMs)
    return () => clearTimeout(timer)
  }, [held])
  return [held ?? liveIndex, setHeld] as const
}

function useEbookSeekBar({ book, format, scope, totalProgression }: SeekBarInput): SeekBarModel | null {
  const dispatch = useAppDispatch()
  const shown = book && format === 'ebook' && scope !== 'off'
  const { currentData: positions } = useGetBookPositionsQuery(
    shown ? { bookUuid: book.uuid, format } : skipToken,
  )
  const { toc } = resolveBookToc(book, 'text')
  const progressions = useMemo(
    () => positions?.map(({ locations }) => locations?.totalProgression) ?? [],
    [positions],
  )
  const ranges = useTextChapters(shown ? book.uuid : undefined, toc, positions)
  const [index, holdPage] = useHeldPage(positionIndexForProgression(progressions, totalProgression))
  const drag = useDrag<(typeof ranges)[number] | undefined>()
  if (!shown || !positions?.length) return null

  const lastIndex = positions.length - 1
  const chapter = ranges.findLast(({ startIndex }) => startIndex <= index)
  const frame = drag.shown ?? (scope === 'chapter' ? chapter : undefined)
  const origin = frame?.startIndex ?? 0
  const stop = (frame?.endIndex ?? lastIndex) - origin
  const value = clamp(drag.preview ?? index - origin, 0, stop)
  const [startLabel, endLabel] = [`Page ${Math.round(value) + 1}`, `of ${stop + 1}`]
  return {
    kind: 'ebook',
    chapterTitle: chapter?.title || null,
    startLabel,
    endLabel,
    percentLabel: seekPercentLabel(
      frame
        ? { frame: 'chapter', value, pagesInChapter: stop }
        : { frame: 'book', value, lastIndex, totalProgression },
    ),
    sliderProps: {
      ...drag.handlersFor(frame),
      start: 0,
      stop,
      step: 1,
      progress: value,
      onProgressCommit(chosen) {
        const page = clamp(Math.round(origin + chosen), 0, lastIndex)
        const locator = positions[page]
        if (!locator) return
        holdPage(page)
        dispatch(
          miniPlayerSliderChapterPositionChanged({ bookUuid: book.uuid, locator, timestamp: Date.now() }),
        )
      },
      accessibilityLabel: frame ? 'Position in chapter' : 'Position in book',
      accessibilityValueText: `${startLabel} ${endLabel}`,
    },
  }
}

/** Returns what a seek bar shows and what dragging it does: in the audio, or in an ebook's pages. */
export function useSeekBarModel(input: SeekBarInput): SeekBarModel {
  const audio = useAudioSeekBar(input)
  const ebook = useEbookSeekBar(input)
  return audio ?? ebook ?? { kind: 'hidden' }
}
