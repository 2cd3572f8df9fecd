import { ActivityIndicator, View } from 'react-native'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { AudioPoster } from '#app/features/covers/audio-poster.tsx'
import { useColorTheme } from '#app/ui/theme/color-theme.ts'

/** The cover as the largest square that fits the room left over. */
export function SquareCover({ book, isLoading = false }: { book: EntryBook; isLoading?: boolean }) {
  const { foreground } = useColorTheme()
  return (
    <View className="[container-type:size] my-4 min-h-0 flex-1 items-center justify-center">
      <View className="border-foreground/8 dark:border-foreground/20 bg-muted pointer-events-none size-[100cqmin] overflow-hidden rounded-3xl border shadow-2xl">
        <AudioPoster book={book} style={{ width: '100%', height: '100%' }} />
        {isLoading && (
          <View className="bg-foreground/18 dark:bg-background/50 absolute inset-0 items-center justify-center">
            <ActivityIndicator aria-hidden size="large" color={foreground} />
          </View>
        )}
      </View>
    </View>
  )
}
