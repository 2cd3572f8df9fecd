import { skipToken } from '@reduxjs/toolkit/query'
import { clamp } from 'es-toolkit/math'
import { memo, useEffect, useRef, useState } from 'react'
import {
  type HostInstance,
  type LayoutChangeEvent,
  Pressable,
  ScrollView,
  useWindowDimensions,
  View,
} from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { BookCover } from '#app/features/covers/book-cover.tsx'
import { entryCoverBooks } from '#app/features/covers/entry-formats.ts'
import { useGetBookQuery } from '#app/features/library/book-endpoints.ts'
import { useMiniPlayerHeight } from '#app/features/player/mini/mini-player-height.tsx'
import { progressPosition } from '#app/features/shelves/book-progress.ts'
import { homeChapterLine, mainTitleOf } from '#app/features/shelves/book-text.ts'
import { HomeBookButtons } from '#app/features/shelves/cards/book-buttons.tsx'
import { CardAuthorLinks, CardDetailsLink } from '#app/features/shelves/cards/card-links.tsx'
import { homeBookKindForBook, shelfBoxOf } from '#app/features/shelves/layouts.ts'
import { HomeMetaRow } from '#app/features/shelves/marks.tsx'
import { centerStageCoverSize, miniPlayerReserve } from '#app/features/shelves/metrics.ts'
import { htmlToText } from '#app/lib/text/html-to-text.ts'
import { MINI_PLAYER_RESERVED_HEIGHT, TAB_NAVIGATOR_OFFSET } from '#app/ui/layout/layout-constants.ts'
import { useContentAreaWidth } from '#app/ui/layout/layout.tsx'
import { useFontScale } from '#app/ui/text/text-scaling.ts'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'
import type { HomeShelf } from './home-shelves.ts'
import { StageCarousel } from './stage-carousel.tsx'

const MOST_BOOKS = 25
const BLURB_SETTLE_MS = 350

/** Keyed by its book, so that a book is read only if the carousel stops at it. */
function StageBlurb({ uuid, lines }: { uuid: string; lines: number }) {
  const [settled, setSettled] = useState(false)
  useEffect(() => {
    const timer = setTimeout(() => setSettled(true), BLURB_SETTLE_MS)
    return () => clearTimeout(timer)
  }, [])
  const description = useGetBookQuery(settled ? { uuid } : skipToken).currentData?.description
  if (!description) return null
  return (
    <Text
      variant="muted"
      numberOfLines={lines}
      className="mt-4 w-full max-w-140 self-center text-center"
      style={{ fontSize: 15, lineHeight: 20 }}
    >
      {htmlToText(description).replace(/\s+/g, ' ').trim()}
    </Text>
  )
}

function StageDetails({ book }: { book: EntryBook }) {
  const title = mainTitleOf(book)
  const chapter = homeChapterLine(progressPosition(book)?.locator?.title, book.title)
  return (
    <View className="w-full max-w-140 gap-1.5 self-center">
      <HomeMetaRow book={book} large centered />
      <CardDetailsLink bookUuid={book.uuid} title={title}>
        <Text
          numberOfLines={3}
          maxFontSizeMultiplier={2}
          className="text-center font-bold"
          style={{ fontSize: 26, lineHeight: 31 }}
        >
          {title}
        </Text>
      </CardDetailsLink>
      <CardAuthorLinks
        authors={book.authors}
        centered
        className="text-muted-foreground text-center"
        maxFontSizeMultiplier={2}
      />
      {chapter && (
        <Text variant="muted" numberOfLines={1} className="text-center text-sm">
          {chapter}
        </Text>
      )}
      <View className="mt-3 w-full max-w-80 self-center">
        <HomeBookButtons book={book} onDark={false} />
      </View>
    </View>
  )
}

function Stage({ books }: { books: readonly EntryBook[] }) {
  const { height } = useWindowDimensions()
  const fontScale = useFontScale()
  const insets = useSafeAreaInsets()
  const miniPlayerHeight = useMiniPlayerHeight()
  const block = useRef<HostInstance>(null)
  const [active, setActive] = useState(0)
  const [stageTop, setStageTop] = useState(insets.top + 162)
  const [measuredBelow, setMeasuredBelow] = useState<number>()
  const belowCover = measuredBelow ?? 226 * clamp(fontScale, 1, 1.6)
  const bottomInset = insets.bottom + TAB_NAVIGATOR_OFFSET
  const square = shelfBoxOf(books.map(homeBookKindForBook)) === 'square'
  const miniPlayer = miniPlayerHeight !== null
  const { centerWidth, centerHeight, fits } = centerStageCoverSize({
    screenWidth: useContentAreaWidth(),
    screenHeight: height,
    stageTop,
    belowCover,
    bottomInset,
    fontScale,
    square,
    miniPlayer,
    miniPlayerHeight,
  })
  const book = books[clamp(active, 0, books.length - 1)]
  if (!book) return null

  const coverKind = homeBookKindForBook(book) === 'audio' ? 'audio' : 'ebook'
  const spare = miniPlayer ? 0 : height - bottomInset - 16 - (stageTop + belowCover + centerHeight)
  const blurbLines = Math.min(4, Math.floor((spare - 20) / (20 * Math.max(fontScale, 1))))
  const reserve = miniPlayer ? miniPlayerReserve(miniPlayerHeight, MINI_PLAYER_RESERVED_HEIGHT) : 16

  function measure({ nativeEvent: { layout } }: LayoutChangeEvent) {
    // A screen under another one has no size
    if (!layout.height) return
    // Only increased: otherwise the size of the covers would change with the length of every title
    const below = Math.ceil(layout.height - centerHeight)
    if (measuredBelow === undefined || below > measuredBelow + 1) setMeasuredBelow(below)
    block.current?.measureInWindow((_x, y) => {
      if (y > 0 && Math.abs(y - stageTop) > 2) setStageTop(y)
    })
  }

  return (
    <View style={{ paddingBottom: fits ? 0 : reserve }}>
      <View
        aria-hidden
        pointerEvents="none"
        className="absolute -inset-x-4 overflow-hidden"
        style={{ top: -420, height: 420 + centerHeight + 140 }}
      >
        <View className="absolute -inset-24 opacity-50 dark:opacity-60">
          <BookCover
            book={entryCoverBooks(book)[coverKind]}
            kind={coverKind}
            displayWidth={60}
            blurRadius={70}
          />
        </View>
        <View className="from-background/33 via-background/60 to-background absolute inset-0 bg-linear-to-b via-55%" />
      </View>
      <View ref={block} onLayout={measure}>
        <StageCarousel
          books={books}
          active={active}
          onActiveChange={setActive}
          coverWidth={centerWidth}
          coverHeight={centerHeight}
          square={square}
        />
        <StageDetails book={book} />
      </View>
      {blurbLines >= 2 && <StageBlurb key={book.uuid} uuid={book.uuid} lines={blurbLines} />}
    </View>
  )
}

/** Shows one shelf at a time, chosen by tabs, with one of its books large in the middle. */
export const HomeCenterStage = memo(function HomeCenterStage({ shelves }: { shelves: readonly HomeShelf[] }) {
  const [selectedKey, setSelectedKey] = useState(shelves[0]?.key)
  const shown = shelves.find(({ key }) => key === selectedKey) ?? shelves[0]
  if (!shown) return null
  return (
    <View className="gap-4">
      <ScrollView
        horizontal
        role="tablist"
        showsHorizontalScrollIndicator={false}
        className="z-10 -mx-4"
        contentContainerClassName="grow justify-center gap-2 px-4"
      >
        {shelves.map(({ key, label, count }) => {
          const selected = key === shown.key
          const textClass = cn('text-sm font-semibold', selected && 'text-background')
          return (
            <Pressable
              key={key}
              role="tab"
              aria-selected={selected}
              onPress={() => setSelectedKey(key)}
              className={cn(
                'min-h-11 flex-row items-center gap-1.5 rounded-full px-4',
                selected ? 'bg-foreground' : 'bg-neutral-500/15',
              )}
            >
              <Text className={textClass}>{label}</Text>
              <Text className={cn(textClass, 'opacity-72')}>{count}</Text>
            </Pressable>
          )
        })}
      </ScrollView>
      <Stage key={shown.key} books={shown.books.slice(0, MOST_BOOKS)} />
    </View>
  )
})
