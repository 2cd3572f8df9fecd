import type { StyleProp, ViewStyle } from 'react-native'
import { NarratedCover } from '#app/ui/covers/narrated-cover.tsx'
import { BookCover } from './book-cover.tsx'
import type { CoverBook } from './entry-formats.ts'

/** The square cover of the audio. For a narration made on this device, the ebook's cover with headphones. */
export const AudioPoster = ({
  book,
  style,
  displayWidth,
}: {
  book: CoverBook
  style?: StyleProp<ViewStyle>
  displayWidth?: number
}) =>
  book.readaloud?.generated === 'true' ? (
    <NarratedCover style={style}>
      <BookCover book={book} kind="ebook" displayWidth={displayWidth} />
    </NarratedCover>
  ) : (
    <BookCover book={book} kind="audio" style={style} displayWidth={displayWidth} />
  )
