import { clamp } from 'es-toolkit/math'
import { Pressable, View } from 'react-native'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { renderBookMenu } from '#app/features/book-menu/render-menu.tsx'
import { useBookMenu } from '#app/features/book-menu/use-book-menu.ts'
import {
  getCurrentTrack,
  getIsAudioLoading,
  getListenRemainingLabel,
  getPlaybackRate,
} from '#app/features/playback/selectors.ts'
import { formatTime } from '#app/features/playback/time-labels.ts'
import {
  useBufferedPosition,
  usePlaybackClockSelector,
  usePlaybackPosition,
} from '#app/features/playback/use-clock.ts'
import { useDrag, useSeek } from '#app/features/player/seek-bar-model.ts'
import { SquareCover } from '#app/features/player/square-cover.tsx'
import { LoopingTextTicker } from '#app/features/player/text-ticker.tsx'
import { useAppSelector } from '#app/store/hooks.ts'
import { Icon } from '#app/ui/icons/icon.tsx'
import { DropdownMenu } from '#app/ui/menus/dropdown-menu.tsx'
import { ProgressBar } from '#app/ui/messages/progress-bar.tsx'
import { useFontScale } from '#app/ui/text/text-scaling.ts'
import { Text } from '#app/ui/text/text.tsx'
import { GlassCardBar, glassPress } from '#app/ui/theme/glass.tsx'
import { cn } from '#app/ui/theme/variants.ts'
import { useLeavePlayer } from './leave-player.ts'
import { chapterWindow, type ListenViewModel } from './listen-view-model.ts'

function ListenContextMenu({ book }: { book: EntryBook }) {
  const { model, runAction } = useBookMenu(book, { surface: 'listen' })
  return (
    <DropdownMenu.Root>
      <DropdownMenu.Trigger>
        <Pressable role="button" accessibilityLabel="More options" className={cn('rounded-full', glassPress)}>
          <GlassCardBar className="size-11 items-center justify-center">
            <Icon name="ellipsis" size={20} className="text-muted-foreground" />
          </GlassCardBar>
        </Pressable>
      </DropdownMenu.Trigger>
      {renderBookMenu(model, runAction)}
    </DropdownMenu.Root>
  )
}

function AuthorLink({ book }: { book: EntryBook }) {
  const leavePlayer = useLeavePlayer()
  const [author] = book.authors
  const name = (author ?? book.narrators[0] ?? book.creators[0])?.name
  if (!name) return null
  return (
    <Pressable
      role="link"
      accessibilityLabel={`View author ${name}`}
      disabled={!author}
      className="max-w-full self-start active:opacity-60"
      onPress={() => leavePlayer(`author/${author?.uuid}`)}
    >
      <Text numberOfLines={1} className="text-muted-foreground text-sm font-semibold">
        {name}
      </Text>
    </Pressable>
  )
}

/** The seek bar and the times: all that a tick of the clock draws again. */
function SeekSection({ model }: { model: ListenViewModel }) {
  const clockPosition = usePlaybackPosition()
  const buffered = useBufferedPosition()
  const remainingLabel = usePlaybackClockSelector((state) =>
    getCurrentTrack(state) ? getListenRemainingLabel(state) : '',
  )
  const rate = useAppSelector(getPlaybackRate)
  const seek = useSeek()
  const playing = {
    file: useAppSelector(getCurrentTrack)?.relativeUri,
    ...(chapterWindow(model) ?? { start: 0, duration: model.displayDuration }),
  }
  const drag = useDrag<typeof playing>()
  const fontScale = useFontScale()

  const { file, start, duration } = drag.shown ?? playing
  const progress = clamp(drag.preview ?? (model.restingPosition ?? clockPosition) - start, 0, duration)
  const elapsed = formatTime(progress, rate)
  const remaining = `-${formatTime(duration - progress, rate)}`

  const timeLook = 'text-muted-foreground text-xs tabular-nums'
  const inOneRow = fontScale < 1.1
  const bookTime = <Text className={cn(timeLook, 'text-center font-semibold')}>{remainingLabel}</Text>
  return (
    <View>
      <ProgressBar
        {...drag.handlersFor(playing)}
        variant="ios"
        stop={duration}
        progress={progress}
        buffered={clamp(buffered - start, 0, duration)}
        onProgressCommit={(value) => model.restingPosition === null && seek(file, start + value)}
        accessibilityLabel="Playback position"
        accessibilityHint="Adjust to seek in the current track"
        accessibilityValueText={`${elapsed} elapsed, ${remaining} remaining`}
      />
      {/* The seek bar runs from left to right in every language */}
      <View className="pointer-events-none -mt-2.5 flex-row" style={{ direction: 'ltr' }}>
        <Text className={cn(timeLook, 'flex-1')}>{elapsed}</Text>
        {inOneRow && bookTime}
        <Text className={cn(timeLook, 'flex-1 text-right')}>{remaining}</Text>
      </View>
      {!inOneRow && bookTime}
    </View>
  )
}

export function ListenNowPlayingPanel({
  book,
  model,
  hideCover = false,
}: {
  book: EntryBook
  model: ListenViewModel
  hideCover?: boolean
}) {
  const isLoading = useAppSelector(getIsAudioLoading)
  return (
    <View className="min-h-0 flex-1 justify-end">
      {!hideCover && <SquareCover book={book} isLoading={isLoading} />}
      <View className="mt-1 flex-row items-center gap-3">
        <View className="min-w-0 flex-1">
          <View role="heading" aria-level={1}>
            <LoopingTextTicker
              text={book.title}
              restMs={3000}
              fades
              className="font-display text-xl leading-[1.4]"
            />
          </View>
          <AuthorLink book={book} />
        </View>
        <ListenContextMenu book={book} />
      </View>
      <Text numberOfLines={1} className="text-muted-foreground mt-3 -mb-2 min-h-5 text-xs font-semibold">
        {model.chapterTitle}
      </Text>
      <SeekSection model={model} />
    </View>
  )
}
