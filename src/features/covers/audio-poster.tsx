import { useMemo, useState } from 'react'
import { View, type StyleProp, type ViewStyle } from 'react-native'
import { IS_ANDROID } from '#app/platform/system.ts'
import { Icon } from '#app/ui/icon.tsx'
import { BookCover } from './book-cover.tsx'
import { type CoverBook, entryCoverBooks } from './entry-formats.ts'

/** The square cover of the audio. For a narration made on this device, the ebook's cover with headphones. */
export function AudioPoster({
  book,
  style,
  displayWidth,
}: {
  book: CoverBook
  style?: StyleProp<ViewStyle>
  displayWidth?: number
}) {
  const [side, setSide] = useState<number>()
  const covers = useMemo(() => entryCoverBooks(book), [book])
  if (book.readaloud?.generated !== 'true')
    return <BookCover book={covers.audio} kind="audio" style={style} displayWidth={displayWidth} />
  return (
    <View
      className="border-primary bg-muted size-full items-center justify-center overflow-hidden rounded-[inherit] border"
      style={style}
      onLayout={({ nativeEvent: { layout } }) => setSide(Math.min(layout.width, layout.height))}
    >
      {/* blurred beyond its edges; a backdrop filter would leave the round corners unclipped */}
      <View className="absolute -inset-4 blur-md">
        <BookCover book={covers.ebook} kind="ebook" displayWidth={displayWidth} />
      </View>
      <View
        className={
          IS_ANDROID ? 'bg-m3-primary-container/80 absolute inset-0' : 'bg-background/60 absolute inset-0'
        }
      />
      <Icon
        name="headphones"
        size={side ? Math.round(0.34 * side) : 24}
        className={IS_ANDROID ? 'text-m3-on-primary-container' : 'text-primary'}
      />
    </View>
  )
}
