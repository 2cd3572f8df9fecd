import { memo } from 'react'
import { View } from 'react-native'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { BookCover } from '#app/features/covers/book-cover.tsx'
import { type CoverBook, entryCoverBooks, entryFormats } from '#app/features/covers/entry-formats.ts'
import { BookMenuCell } from '#app/features/shelves/book-menu-cell.tsx'
import { getCoverProgress } from '#app/features/shelves/book-progress.ts'
import { mainTitleOf } from '#app/features/shelves/book-text.ts'
import { useHomeMarkColors } from '#app/features/shelves/marks.tsx'
import { ProgressRing } from '#app/features/shelves/progress-ring.tsx'
import type { CoverKind } from '#app/ui/covers/cover-view.tsx'
import { generatedCoverColor } from '#app/ui/covers/generated-cover.tsx'
import { Icon } from '#app/ui/icons/icon.tsx'
import { ReadaloudIcon } from '#app/ui/icons/readaloud-icon.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'
import { SLIP_WIDTH, SPINE, spineTitleFit, standWidthFor } from './spine-layout.ts'

/** `z` is the scale of the drawing. Titles on the spines follow it and not the system's text size. */
type PieceProps = { book: EntryBook; z: number }

/**
 * Fills its parent with the middle of the cover, slightly blurred so that the cover's own text doesn't compete with the
 * title.
 */
const CoverCrop = (props: { book: CoverBook; kind: CoverKind; displayWidth: number }) => (
  <View pointerEvents="none" className="absolute -inset-2">
    <BookCover {...props} blurRadius={3} />
  </View>
)

function FittedTitle({
  title,
  length,
  thickness,
  z,
  centered,
}: {
  title: string
  length: number
  thickness: number
  z: number
  centered: boolean
}) {
  const fit = spineTitleFit(title, length, thickness, z)
  if (!fit) return null
  return (
    <Text
      allowFontScaling={false}
      adjustsFontSizeToFit
      minimumFontScale={0.85}
      numberOfLines={fit.lines.length}
      className={cn('font-bold text-white text-shadow-md', centered && 'text-center')}
      style={{
        width: length,
        fontSize: fit.fontSize,
        lineHeight: Math.round(fit.fontSize * (centered ? 1.15 : 1.22)),
      }}
    >
      {fit.lines.join('\n')}
    </Text>
  )
}

/** Shows the cover with a shade that makes it look round, and the vertical title between `top` and `top + length`. */
const SpineFace = ({
  book,
  title,
  thickness,
  top,
  length,
  z,
}: {
  book: CoverBook
  title: string
  thickness: number
  top: number
  length: number
  z: number
}) => (
  <>
    <CoverCrop book={book} kind="ebook" displayWidth={3 * thickness} />
    <View className="absolute inset-0 bg-linear-to-r from-black/62 via-black/38 via-45% to-black/66" />
    <View
      pointerEvents="none"
      className="absolute justify-center"
      style={{
        width: length,
        height: thickness,
        left: (thickness - length) / 2,
        top: top + (length - thickness) / 2,
        transform: [{ rotate: '90deg' }],
      }}
    >
      <FittedTitle title={title} length={length} thickness={thickness} z={z} centered />
    </View>
  </>
)

function hasRing(book: EntryBook) {
  const { isCompleted, showProgressBadge } = getCoverProgress(book)
  return isCompleted || showProgressBadge
}

function Ring({ book, z, onLight = false }: PieceProps & { onLight?: boolean }) {
  const { accent } = useHomeMarkColors()
  const { progressPercentage, isCompleted } = getCoverProgress(book)
  if (!hasRing(book)) return null
  const trackColor = onLight ? 'rgba(0,0,0,0.12)' : 'rgba(255,255,255,0.35)'
  return (
    <ProgressRing
      percent={progressPercentage}
      completed={isCompleted}
      size={Math.round(13 * z)}
      showPercent={false}
      color={accent}
      trackColor={trackColor}
    />
  )
}

function Marks({ book, z, onLight = false }: PieceProps & { onLight?: boolean }) {
  const { hasReadaloudFile, hasBothCovers } = entryFormats(book)
  const look = { size: 11, color: onLight ? 'rgba(0,0,0,0.6)' : 'rgba(255,255,255,0.85)' }
  return (
    <View className="absolute inset-x-0 items-center gap-0.75" style={{ bottom: 6 * z }}>
      <Ring book={book} z={z} onLight={onLight} />
      <View className="flex-row gap-px">
        {hasReadaloudFile ? <ReadaloudIcon {...look} /> : <Icon name="book" {...look} />}
        {hasBothCovers && !hasReadaloudFile && <Icon name="headphones" {...look} />}
      </View>
    </View>
  )
}

export const Standing = memo(function Standing({ book, z }: PieceProps) {
  const width = Math.round(standWidthFor(book.title) * z)
  const height = Math.round(SPINE.standHeight * z)
  return (
    <BookMenuCell
      book={book}
      className="overflow-hidden rounded-sm"
      style={{ width, height, backgroundColor: generatedCoverColor(book.title) }}
    >
      <SpineFace
        book={book}
        title={mainTitleOf(book)}
        thickness={width}
        top={10 * z}
        length={height - 52 * z}
        z={z}
      />
      <Marks book={book} z={z} />
    </BookMenuCell>
  )
})

export const Lying = memo(function Lying({ book, z }: PieceProps) {
  const width = Math.round(SPINE.flatWidth * z)
  const height = Math.round(SPINE.flatHeight * z)
  return (
    <BookMenuCell
      book={book}
      className="justify-center overflow-hidden rounded-sm"
      style={{ width, height, backgroundColor: generatedCoverColor(book.title) }}
    >
      <CoverCrop book={book} kind="audio" displayWidth={width} />
      <View className="absolute inset-0 bg-black/42" />
      <View className="ms-2.5">
        <FittedTitle
          title={mainTitleOf(book)}
          length={width - 20 - (hasRing(book) ? 16 * z : 0)}
          thickness={height}
          z={z}
          centered={false}
        />
      </View>
      <View className="absolute inset-y-0 right-1.75 justify-center">
        <Ring book={book} z={z} />
      </View>
    </BookMenuCell>
  )
})

/** A case that holds the ebook and the audiobook side by side. */
export const Slipcase = memo(function Slipcase({ book, z }: PieceProps) {
  const { dark } = useHomeMarkColors()
  const copies = entryCoverBooks(book)
  const wall = SPINE.slipWall * z
  const height = Math.round(SPINE.slipHeight * z)
  const volume = { width: SPINE.slipVolume * z, height: height - 2 * wall }
  const audioSide = volume.width - 6 * z
  const backgroundColor = generatedCoverColor(book.title)
  return (
    <BookMenuCell
      book={book}
      className="border-foreground/15 flex-row items-center justify-center overflow-hidden rounded-md border"
      style={{ width: Math.round(SLIP_WIDTH * z), height, gap: wall, backgroundColor }}
    >
      <CoverCrop book={copies.ebook} kind="ebook" displayWidth={2 * SLIP_WIDTH} />
      <View className={cn('absolute inset-0', dark ? 'bg-black/28' : 'bg-white/45')} />
      <View className="overflow-hidden rounded-xs" style={{ ...volume, backgroundColor }}>
        <SpineFace
          book={copies.ebook}
          title={mainTitleOf(book)}
          thickness={volume.width}
          top={8 * z}
          length={volume.height - 16 * z}
          z={z}
        />
      </View>
      <View
        className={cn('items-center rounded-xs', dark ? 'bg-neutral-900' : 'bg-stone-50')}
        style={{ ...volume, paddingTop: 3 * z }}
      >
        <View style={{ width: audioSide, height: audioSide }}>
          <BookCover book={copies.audio} kind="audio" displayWidth={audioSide} fitWhole radius={3} />
        </View>
        <Marks book={book} z={z} onLight={!dark} />
      </View>
    </BookMenuCell>
  )
})
