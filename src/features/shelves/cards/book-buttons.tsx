import { Pressable, View } from 'react-native'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { isAccessibilityTextSize } from '#app/features/shelves/metrics.ts'
import { Icon } from '#app/ui/icons/icon.tsx'
import { useFontScale } from '#app/ui/text/text-scaling.ts'
import { Text } from '#app/ui/text/text.tsx'
import { useColorTheme } from '#app/ui/theme/color-theme.ts'
import { cn } from '#app/ui/theme/variants.ts'
import { useHomeBookOpen } from './use-home-book-open.ts'

export function HomeBookButtons({
  book,
  onDark = true,
  stacked = false,
}: {
  book: EntryBook
  onDark?: boolean
  stacked?: boolean
}) {
  const { canRead, canListen, playing, read, listen } = useHomeBookOpen(book)
  const { dark, foreground } = useColorTheme()
  const inColumn = isAccessibilityTextSize(useFontScale()) || stacked
  const [ink, paper] = onDark || dark ? ['#ffffff', '#000000'] : [foreground, '#ffffff']

  const renderButton = (label: string, onPress: () => void, filled: boolean, icon?: string) => (
    <Pressable
      role="button"
      accessibilityLabel={label}
      onPress={onPress}
      className={cn(
        'min-h-11 flex-row items-center justify-center gap-1.5 rounded-full px-4 active:opacity-70',
        !inColumn && 'flex-1',
        !filled && 'opacity-90',
      )}
      style={{ borderWidth: 1.5, borderColor: ink, backgroundColor: filled ? ink : undefined }}
    >
      {icon && <Icon name={icon} size={17} color={filled ? paper : ink} />}
      <Text
        className="shrink text-center font-semibold"
        style={{ fontSize: 16, color: filled ? paper : ink }}
      >
        {label}
      </Text>
    </Pressable>
  )
  return (
    <View className={cn('gap-2.5', !inColumn && 'flex-row')}>
      {canRead && renderButton('Read', read, true)}
      {canListen &&
        renderButton(playing ? 'Pause' : 'Listen', listen, !canRead, playing ? 'pause.fill' : undefined)}
    </View>
  )
}
