/*
 * Shows a message in a rounded glass card in one of three forms. With an `actionLabel` the whole
 * card can be pressed, with `undoable` only a small button at the end can, and otherwise nothing
 * can. Both pressable forms call the same `onPress`.
 */
import { Pressable, View } from 'react-native'
import { Text } from '#app/ui/text/text.tsx'
import { GlassCard } from '#app/ui/theme/glass.tsx'

/** A short message over the screens. With an action label, the whole toast is a button. */
export function Toast({
  message,
  actionLabel,
  undoable = false,
  onPress,
}: {
  message: string
  actionLabel?: string
  /**
   * Ignored when there is an `actionLabel`.
   */
  undoable?: boolean
  onPress?: () => void
}) {
  const words = (
    <Text numberOfLines={3} className="shrink grow text-sm">
      {message}
    </Text>
  )
  // The negative margins of the Undo button let it be 44 high without making the toast taller: it
  // takes up 44 - 16 = 28 of the 48 - 16 = 32 inside the padding. Its `aria-keyshortcuts` only
  // announces the shortcut; no key is handled here.
  return (
    <GlassCard
      tone="raised"
      className="min-h-12 w-full max-w-105 flex-row items-center rounded-full"
      style={{ borderRadius: 9999 }}
    >
      {actionLabel ? (
        <Pressable
          role="button"
          accessibilityLabel={`${message} ${actionLabel}`}
          onPress={onPress}
          className="min-h-12 shrink grow flex-row items-center gap-3 rounded-full px-5 py-2 -outline-offset-2 active:opacity-70"
        >
          {words}
          <Text className="text-primary text-sm font-semibold">{actionLabel}</Text>
        </Pressable>
      ) : (
        <View className="min-h-12 shrink grow flex-row items-center gap-3 px-5 py-2">
          {words}
          {undoable && (
            <Pressable
              role="button"
              accessibilityLabel={`Undo: ${message}`}
              {...({ 'aria-keyshortcuts': 'Control+Z' } as object)}
              onPress={onPress}
              className="-mx-2 -my-2 min-h-11 justify-center rounded-full px-2 -outline-offset-2 active:opacity-70"
            >
              <Text className="text-primary text-sm font-semibold">Undo</Text>
            </Pressable>
          )}
        </View>
      )}
    </GlassCard>
  )
}
