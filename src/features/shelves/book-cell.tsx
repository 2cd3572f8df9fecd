import { memo, type ReactNode } from 'react'
import { View } from 'react-native'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { coverHeightForWidth } from '#app/ui/covers/cover-metrics.ts'
import { useFontScale } from '#app/ui/text/text-scaling.ts'
import { Text } from '#app/ui/text/text.tsx'
import { BookMenuCell } from './book-menu-cell.tsx'
import { getAuthorNames, mainTitleOf } from './book-text.ts'
import { BookThumbnailImage, type CoverShape, heightForShape } from './book-thumbnail.tsx'
import { homeBookKindForBook } from './layouts.ts'
import { HomeMetaRow } from './marks.tsx'
import {
  captionLineCount,
  GRID_TITLE_LINES,
  homeCellTextHeight,
  POSTER_CAPTION,
  POSTER_META_GAP,
  POSTER_META_TOP,
  POSTER_TITLE_MIN_SCALE,
  posterCaptionHeight,
} from './metrics.ts'

const titleStyle = { fontSize: 13, lineHeight: POSTER_CAPTION.titleLineHeight }
const mutedStyle = { fontSize: 12, lineHeight: POSTER_CAPTION.authorLineHeight }

type CaptionProps = {
  title: string
  /** An empty line is reserved for it unless it is null, so that cells line up. */
  author?: string | null
  /** A line is reserved for it whenever it is given, even if empty. */
  eyebrow?: string | null
  width: number
  fontScale: number
  titleLines?: number
  /** Shows every line in full, not cut to a fixed height. */
  whole?: boolean
}

export function PosterCaption({
  title,
  author,
  eyebrow,
  width,
  fontScale,
  titleLines = POSTER_CAPTION.titleLines,
  whole = false,
}: CaptionProps) {
  const hasEyebrow = whole ? Boolean(eyebrow) : eyebrow !== undefined
  const height = whole
    ? undefined
    : posterCaptionHeight(fontScale, titleLines, { eyebrow: hasEyebrow, author: author !== null })
  // Shrinking measures the text, so only use it where it helps. Text that can't fit at all is cut at full size
  const fitted = (text: string, lines: number, minimumFontScale: number) =>
    !whole && {
      numberOfLines: lines,
      minimumFontScale,
      adjustsFontSizeToFit:
        captionLineCount(text, width, fontScale) > lines &&
        captionLineCount(text, width, fontScale * minimumFontScale) <= lines,
    }
  return (
    <View className="overflow-hidden" style={{ width, height, gap: POSTER_CAPTION.gap }}>
      {hasEyebrow && (
        <Text variant="muted" style={mutedStyle} numberOfLines={whole ? undefined : 1}>
          {eyebrow || '\u00a0'}
        </Text>
      )}
      <Text
        className="font-semibold"
        style={titleStyle}
        {...fitted(title, titleLines, POSTER_TITLE_MIN_SCALE)}
      >
        {title}
      </Text>
      {!!author && (
        <Text variant="muted" style={mutedStyle} {...fitted(author, 1, 0.7)}>
          {author}
        </Text>
      )}
    </View>
  )
}

type CellProps = {
  book: EntryBook
  width: number
  /** Narrower than the cell on shelves at accessibility text sizes. */
  coverWidth?: number
  shape?: CoverShape
  /** Replaces the authors; null drops their line. */
  subtitle?: string | null
  eyebrow?: string | null
  titleLines?: number
  wholeCaption?: boolean
  /** Replaces the meta row. */
  meta?: ReactNode
}

/** A book in a grid or on a shelf: cover, marks and caption. */
export const HomeBookCell = memo(function HomeBookCell({
  book,
  width,
  coverWidth = width,
  shape = 'cover',
  subtitle = getAuthorNames(book),
  eyebrow,
  titleLines = GRID_TITLE_LINES,
  wholeCaption,
  meta,
}: CellProps) {
  const fontScale = useFontScale()
  return (
    <BookMenuCell book={book} style={{ width }}>
      <View className="justify-center" style={{ height: heightForShape(coverWidth, shape) }}>
        <BookThumbnailImage
          book={book}
          width={coverWidth}
          shape={homeBookKindForBook(book) === 'audio' ? 'square' : shape}
        />
      </View>
      <View style={{ marginTop: POSTER_META_TOP, gap: POSTER_META_GAP }}>
        {meta ?? <HomeMetaRow book={book} width={width} />}
        <PosterCaption
          title={mainTitleOf(book)}
          author={subtitle}
          eyebrow={eyebrow}
          width={width}
          fontScale={fontScale}
          titleLines={titleLines}
          whole={wholeCaption}
        />
      </View>
    </BookMenuCell>
  )
})

/** Exactly as tall as a cell, so that a grid doesn't jump when its books arrive. */
export function HomeBookCellSkeleton({ width }: Pick<CellProps, 'width'>) {
  const fontScale = useFontScale()
  return (
    <View style={{ width }}>
      <View className="bg-secondary rounded-lg" style={{ height: coverHeightForWidth(width) }} />
      <View className="gap-1.5 pt-2" style={{ height: homeCellTextHeight(fontScale) }}>
        <View className="bg-secondary/60 h-2 w-2/5 rounded-full" />
        <View className="bg-secondary h-2 w-4/5 rounded-full" />
        <View className="bg-secondary/60 h-2 w-3/5 rounded-full" />
      </View>
    </View>
  )
}
