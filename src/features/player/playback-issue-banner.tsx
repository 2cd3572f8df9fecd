import { Pressable, View } from 'react-native'
import { IS_ANDROID } from '#app/platform/system.ts'
import { Text } from '#app/ui/text.tsx'
import { cn } from '#app/ui/variants.ts'

export function PlaybackIssueBanner({ message, onPress }: { message: string; onPress?: () => void }) {
  const card = cn('rounded-xl px-4 py-2.5', IS_ANDROID ? 'bg-destructive/15' : 'bg-yellow-500/20')
  // Two lines, because the end of the message says what to do
  const text = (
    <Text
      numberOfLines={2}
      className={cn('text-center text-sm font-medium', !IS_ANDROID && 'text-yellow-800 dark:text-yellow-300')}
    >
      {message}
    </Text>
  )
  if (!onPress)
    return (
      <View role="alert" className={card}>
        {text}
      </View>
    )
  return (
    <Pressable
      role="button"
      accessibilityLabel={message}
      android_ripple={{ color: 'rgba(128, 128, 128, 0.2)' }}
      className={cn(card, !IS_ANDROID && 'active:opacity-70')}
      onPress={onPress}
    >
      {text}
    </Pressable>
  )
}
