import { clamp } from 'es-toolkit/math'
import { View } from 'react-native'
import { Icon } from '#app/ui/icons/icon.tsx'
import { SectionHeader } from '#app/ui/lists/list-section.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'

/* Small parts that several sections of the book's page share. */

export const IconHeading = ({ icon, title }: { icon: string; title: string }) => (
  <View className="flex-row items-center gap-1.5">
    <Icon name={icon} size={16} className="text-muted-foreground" />
    <SectionHeader>{title}</SectionHeader>
  </View>
)

/** The text of an empty section. */
export const EmptyNote = ({ children }: { children: string }) => (
  <Text variant="muted" className="px-5 py-4 text-sm">
    {children}
  </Text>
)

export const Separator = () => <View className="bg-foreground/12 ms-4 h-px" />

export const ProgressLine = ({
  percent,
  className = 'bg-primary',
}: {
  percent: number
  className?: string
}) => (
  <View aria-hidden className="bg-secondary h-1 overflow-hidden rounded-full">
    <View
      className={cn('h-full rounded-full transition-[width]', className)}
      style={{ width: `${clamp(percent, 0, 100)}%` }}
    />
  </View>
)
