import { View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { BOOKS_AWAY_MESSAGE } from '#app/database/storage/book-files.ts'
import { DISK_FULL_MESSAGE, isDiskFull } from '#app/lib/errors/error-text.ts'
import { Button } from '#app/ui/controls/button.tsx'
import { SettingsCard } from '#app/ui/settings/cards.tsx'
import { Text } from '#app/ui/text/text.tsx'

function messageFor(reason: string): string {
  if (reason === 'timeout') return 'It took too long to load. This usually clears on a second try.'
  if (reason === BOOKS_AWAY_MESSAGE) return reason
  return isDiskFull(reason) ? DISK_FULL_MESSAGE : 'Something went wrong while opening it.'
}

export function VoduroOpenFailedView({
  reason,
  message = messageFor(reason),
  onRetry,
  onClose,
}: {
  reason: string
  message?: string
  onRetry: () => void
  onClose: () => void
}) {
  const insets = useSafeAreaInsets()
  return (
    <View
      className="bg-background absolute inset-0 z-1000 items-center justify-center"
      style={{ paddingLeft: insets.left + 24, paddingRight: insets.right + 24 }}
    >
      <SettingsCard tone="raised" role="alert" className="w-full max-w-80 items-center gap-3 p-6">
        <Text className="text-center font-semibold">Couldn't open this book</Text>
        <Text variant="muted" className="text-center text-sm">
          {message}
        </Text>
        <Button
          className="min-h-11"
          accessibilityLabel="Try opening this book again"
          onPress={() => onRetry()}
        >
          <Text>Try again</Text>
        </Button>
        <Button
          variant="ghost"
          className="min-h-11"
          accessibilityLabel="Close this book"
          onPress={() => onClose()}
        >
          <Text>Close</Text>
        </Button>
      </SettingsCard>
    </View>
  )
}
