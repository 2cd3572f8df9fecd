import { memo } from 'react'
import { useWindowDimensions, View } from 'react-native'
import Animated, {
  interpolate,
  type SharedValue,
  useAnimatedStyle,
  useSharedValue,
} from 'react-native-reanimated'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { BookMenuCell } from '#app/features/shelves/book-menu-cell.tsx'
import { BookThumbnailImage } from '#app/features/shelves/book-thumbnail.tsx'
import { ShelfScroller } from '#app/features/shelves/shelf-scroller.tsx'
import { useContentAreaWidth } from '#app/ui/layout/layout.tsx'

type Cover = { coverWidth: number; coverHeight: number; square: boolean }
type SlotProps = Cover & {
  book: EntryBook
  index: number
  active: number
  /** The distance between two covers, which are wider and overlap. */
  step: number
  /** The distance from the middle, in covers, at which a cover has faded out. */
  reach: number
  scrollX: SharedValue<number>
}

/**
 * Centres a focused cover. The browser itself only scrolls until it is visible, which leaves the previous one in the
 * middle.
 */
const followingFocus: object = {
  onFocus: ({ target, currentTarget }: { target: Element; currentTarget: Element }) => {
    if (target.matches(':focus-visible')) currentTarget.scrollIntoView({ inline: 'center', block: 'nearest' })
  },
}

const StageSlot = memo(function StageSlot({
  book,
  index,
  active,
  step,
  reach,
  scrollX,
  coverWidth,
  coverHeight,
  square,
}: SlotProps) {
  const pose = useAnimatedStyle(() => {
    const offset = scrollX.get() / step - index
    const distance = Math.abs(offset)
    return {
      opacity: interpolate(distance, [0, 1, reach - 1, reach], [1, 1, 0.7, 0], 'clamp'),
      transform: [
        // Moved before the perspective applies, because distant covers would be seen from the side
        { translateX: Math.sign(offset) * Math.max(0, distance - 1) * 0.62 * step },
        { perspective: 800 },
        { rotateY: `${interpolate(offset, [-1, 1], [-50, 50], 'clamp')}deg` },
        { scale: interpolate(distance, [0, 1, 2], [1, 0.62, 0.49], 'clamp') },
      ],
    }
  })
  return (
    // The container doesn't move with its cover, so it must not take the presses of others.
    // Right to left, it mirrors the cover's pose, and the cell within mirrors the picture back
    <View
      {...followingFocus}
      pointerEvents="box-none"
      className="snap-center items-center rtl:-scale-x-100"
      style={{ width: step, height: coverHeight, zIndex: 30 - Math.abs(index - active) }}
    >
      <Animated.View style={[{ width: coverWidth, transformOrigin: 'center bottom' }, pose]}>
        <BookMenuCell book={book} className="rtl:-scale-x-100">
          <BookThumbnailImage book={book} width={coverWidth} shape={square ? 'square' : 'cover'} />
        </BookMenuCell>
      </Animated.View>
    </View>
  )
})

export function StageCarousel({
  books,
  active,
  onActiveChange,
  ...cover
}: Cover & { books: readonly EntryBook[]; active: number; onActiveChange: (index: number) => void }) {
  const { width } = useWindowDimensions()
  const scrollX = useSharedValue(0)
  const step = Math.round((130 * cover.coverWidth) / (cover.square ? 250 : 180))
  const reach = Math.min(12, Math.max(3, 2 + Math.ceil((width / 2 / step - 1) / 0.38)))
  const padding = (useContentAreaWidth() - step) / 2
  return (
    <ShelfScroller
      role="group"
      label="Books on this shelf"
      className="snap-x snap-mandatory"
      paddingStart={padding}
      paddingEnd={padding}
      contentStyle={{ paddingBottom: 12 }}
      snapInterval={step}
      pageWidth={step}
      onOffset={(offset) => {
        scrollX.set(offset)
        onActiveChange(Math.round(offset / step))
      }}
    >
      {books.map((book, index) => (
        <StageSlot
          key={book.uuid}
          book={book}
          index={index}
          active={active}
          step={step}
          reach={reach}
          scrollX={scrollX}
          {...cover}
        />
      ))}
    </ShelfScroller>
  )
}
