import { ListRow } from '#app/ui/lists/list-row.tsx'
import { Text } from '#app/ui/text/text.tsx'

/** Makes a `ListRow` a page's main row. */
export const LARGE_ROW = {
  className: 'min-h-20',
  iconSize: 24,
  iconContainerClassName: 'size-12 rounded-2xl',
  titleClassName: 'text-xl font-bold',
  chevron: true,
}

export const AllBooksRow = ({
  title = 'All Books',
  subtitle = 'Search, sort and filter every book',
  count,
  color,
  onPress,
}: {
  title?: string
  subtitle?: string
  count?: number
  color?: string
  onPress: () => void
}) => (
  <ListRow
    {...LARGE_ROW}
    title={title}
    subtitle={subtitle}
    icon="square.grid.2x2"
    iconColor={color}
    trailing={
      count !== undefined && (
        <Text variant="muted" className="tabular-nums">
          {count.toLocaleString()}
        </Text>
      )
    }
    onPress={onPress}
  />
)
