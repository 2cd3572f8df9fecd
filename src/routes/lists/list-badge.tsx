import { View } from 'react-native'
import { parseHex } from '#app/lib/theme/color-scheme.ts'
import { contrast } from '#app/lib/theme/legible-text.ts'
import { Icon } from '#app/ui/icons/icon.tsx'
import { cn } from '#app/ui/theme/variants.ts'

/** A list's icon on its colour, or on the neutral background when it has none. */
export function ListBadge({ icon, color, large = false }: { icon: string; color?: string; large?: boolean }) {
  const onColor = color && (parseHex(color) && contrast(color, '#ffffff') < 3 ? 'text-black' : 'text-white')
  return (
    <View
      className={cn(
        'bg-secondary items-center justify-center',
        large ? 'size-11 rounded-xl' : 'size-7 rounded-lg',
      )}
      style={color ? { backgroundColor: color } : undefined}
    >
      <Icon name={icon} size={large ? 22 : 18} className={onColor} />
    </View>
  )
}

export const SyncMark = ({ label }: { label: string }) => (
  <Icon
    name="arrow.triangle.2.circlepath"
    size={14}
    className="text-muted-foreground"
    accessibilityLabel={label}
  />
)
