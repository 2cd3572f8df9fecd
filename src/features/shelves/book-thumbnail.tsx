import { memo } from 'react'
import { View } from 'react-native'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { BookCover } from '#app/features/covers/book-cover.tsx'
import { entryCoverBooks, entryFormats } from '#app/features/covers/entry-formats.ts'
import { COVER_RADIUS, coverHeightForWidth, FAN_SCALE, FAN_SHIFT } from '#app/ui/covers/cover-metrics.ts'
import type { CoverKind } from '#app/ui/covers/cover-view.tsx'
import { cn } from '#app/ui/theme/variants.ts'

export type CoverShape = 'cover' | 'square'
export const heightForShape = (width: number, shape: CoverShape): number =>
  shape === 'square' ? width : coverHeightForWidth(width)

type Props = { book: EntryBook; width: number; shape?: CoverShape; radius?: number; className?: string }

/** One cover, or the text cover fanned over the audio cover when the entry has both. */
export const BookThumbnailImage = memo(function BookThumbnailImage({
  book,
  width,
  shape = 'cover',
  radius = COVER_RADIUS,
  className,
}: Props) {
  const height = heightForShape(width, shape)
  const formats = entryFormats(book)
  const copies = entryCoverBooks(book, formats)
  const renderCover = (kind: CoverKind, scale: number, shift = 0) => {
    const coverHeight = kind === 'audio' ? width : height
    return (
      <View
        key={kind}
        className={cn(
          'absolute items-center justify-center',
          shift < 0 && 'drop-shadow-[2px_1px_3px_rgb(0_0_0/0.4)]',
        )}
        style={{
          width,
          height: coverHeight,
          top: Math.round((height - coverHeight) / 2),
          transform: [{ translateX: shift * width }, { scale }],
        }}
      >
        <BookCover book={copies[kind]} kind={kind} displayWidth={width} fitWhole radius={radius} />
      </View>
    )
  }
  return (
    <View className={className} style={{ width, height }}>
      {formats.hasBothCovers
        ? [renderCover('audio', FAN_SCALE, FAN_SHIFT), renderCover('ebook', FAN_SCALE, -FAN_SHIFT)]
        : renderCover(formats.coverKind, 0.95)}
    </View>
  )
})
