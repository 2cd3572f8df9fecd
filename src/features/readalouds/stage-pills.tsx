import { View } from 'react-native'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'

/** Shows the steps of a process: completed ones green, the current one highlighted, the others muted. */
export const StagePills = ({ labels, current }: { labels: readonly string[]; current: number }) => (
  <View className="flex-row flex-wrap gap-1.5">
    {labels.map((label, index) => (
      <View
        key={index}
        aria-current={index === current ? 'step' : undefined}
        className={cn(
          'bg-secondary rounded-full px-2.5 py-1',
          index < current && 'bg-green-500/20',
          index === current && 'bg-primary/20',
        )}
      >
        <Text className={cn('text-xs font-medium', index > current && 'text-muted-foreground')}>{label}</Text>
      </View>
    ))}
  </View>
)
