import { skipToken } from '@reduxjs/toolkit/query'
import { View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import type { GlobalPreferences } from '#app/core/preferences/default-preferences.ts'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { useGetBookQuery } from '#app/features/library/book-endpoints.ts'
import { openReadSession } from '#app/features/navigation/open-media.ts'
import { MiniPlayerContent } from '#app/features/player/mini/mini-player-content.tsx'
import type { ReaderAudio } from '#app/features/reader/use-reader-audio.ts'

/** The mini player over the text: of the audio that goes with the book, or of whatever is being spoken. */
export function ReaderAudioBars({
  book,
  audio,
  menusUp,
  visible,
  seekBar,
  closedScreen,
  onDockedHeight,
}: {
  book: EntryBook
  audio: ReaderAudio
  menusUp: boolean
  /** False while the player covers the text. */
  visible: boolean
  seekBar: GlobalPreferences['voduro']['readaloudSeekBar']
  closedScreen: boolean
  onDockedHeight: (height: number) => void
}) {
  const { miniPlayer, docked, speakingBookUuid } = audio
  const { bottom } = useSafeAreaInsets()
  const otherUuid = speakingBookUuid === book.uuid ? null : speakingBookUuid
  const { currentData: otherBook } = useGetBookQuery(otherUuid ? { uuid: otherUuid } : skipToken)
  const spokenBook = speakingBookUuid && (otherUuid ? otherBook : book)
  if (!(docked || menusUp) || !(miniPlayer || spokenBook)) return null
  return (
    <View
      pointerEvents="box-none"
      className="absolute inset-x-0 bottom-0 px-3"
      style={{ paddingBottom: closedScreen ? Math.max(bottom - 20, 4) : Math.max(bottom, 8) }}
      onLayout={({ nativeEvent }) => onDockedHeight(nativeEvent.layout.height)}
    >
      {miniPlayer && <MiniPlayerContent {...miniPlayer} seekBar={seekBar} live={visible} />}
      {spokenBook && (
        <MiniPlayerContent
          book={spokenBook}
          format="ebook"
          narration
          swipeToStop
          onOpen={otherUuid ? () => openReadSession({ bookUuid: otherUuid, format: 'ebook' }) : undefined}
        />
      )}
    </View>
  )
}
