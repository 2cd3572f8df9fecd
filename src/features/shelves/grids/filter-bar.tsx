import { memo } from 'react'
import { ActivityIndicator, Pressable, View } from 'react-native'
import type { BookFormat } from '#app/database/schema.ts'
import type { SortDirection } from '#app/features/library/slice.ts'
import { Icon } from '#app/ui/icons/icon.tsx'
import { DropdownMenu } from '#app/ui/menus/dropdown-menu.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'
import {
  type Choice,
  DEVICE_CHOICES,
  filterButtonLabel,
  type FilterValues,
  FORMAT_CHOICES,
  moreBadgeText,
  SORT_CHOICES,
  sortDirectionLabel,
  sortDirectionSymbol,
  sortLabel,
  STATUS_CHOICES,
} from './filter-choices.ts'

type SortMenuProps = {
  sortBy: string
  sortDirection: SortDirection
  /** Also called for the current key, which then means "reverse the order". */
  onSortByChange: (sortBy: string) => void
}
type FilterMenuProps = FilterValues & {
  onFormatFilterChange: (format: BookFormat | null) => void
  onStatusFilterChange: (status: string) => void
  onDownloadFilterChange: (download: string) => void
  onSourceFilterChange: (uuid: string | null) => void
  onReset: () => void
  activeFilterCount: number
  showDownloadFilter?: boolean
}
export type FilterBarProps = SortMenuProps & FilterMenuProps & BookCountProps
type BookCountProps = {
  isUpdating: boolean
  activeFilterCount: number
  filteredCount: number
  /** Undefined until the books are counted. */
  totalCount: number | undefined
  searching?: boolean
}

/** Goes inside a `DropdownMenu.Trigger`, which handles the press. */
export function CapsuleMenuButton({
  title,
  more = 0,
  active = false,
  accessibilityLabel,
}: {
  title: string
  more?: number
  active?: boolean
  accessibilityLabel: string
}) {
  const ink = active ? 'text-primary-foreground' : 'text-foreground'
  return (
    <Pressable
      role="button"
      accessibilityLabel={accessibilityLabel}
      className={cn(
        'min-h-9 flex-row items-center gap-1 rounded-full ps-3.5 pe-2.5 active:opacity-60',
        // Extends the touch target to 44 points: the browser has no hitSlop
        'after:absolute after:inset-x-0 after:-inset-y-1',
        active ? 'bg-primary' : 'bg-secondary',
      )}
    >
      <Text numberOfLines={1} className={cn('shrink text-sm font-semibold', ink)}>
        {title}
      </Text>
      {more > 0 && <Text className={cn('text-sm font-semibold opacity-80', ink)}>{moreBadgeText(more)}</Text>}
      <Icon name="chevron.down" size={16} className={ink} />
    </Pressable>
  )
}

/** A menu item that leaves the menu open, so that several choices can be made. */
const CheckItem = ({
  label,
  checked,
  symbol,
  onChoose,
}: {
  label: string
  checked: boolean
  symbol?: string
  onChoose: () => void
}) => (
  <DropdownMenu.CheckboxItem
    value={checked ? 'on' : 'off'}
    onValueChange={onChoose}
    shouldDismissMenuOnSelect={false}
  >
    <DropdownMenu.ItemTitle>{label}</DropdownMenu.ItemTitle>
    {symbol && <DropdownMenu.ItemIcon ios={{ name: symbol }} />}
  </DropdownMenu.CheckboxItem>
)

/** Items of which one can be checked. Choosing the checked one reports null. */
const checkItems = <Value extends string>(
  choices: readonly Choice<Value>[],
  chosen: string | null,
  onChange: (value: Value | null) => void,
) =>
  choices.map(({ label, value }) => (
    <CheckItem
      key={value}
      label={label}
      checked={value === chosen}
      onChoose={() => onChange(value === chosen ? null : value)}
    />
  ))

const FilterMenu = memo(function FilterMenu(props: FilterMenuProps) {
  const { sources, sourceFilter, showDownloadFilter = true } = props
  const active = props.activeFilterCount > 0
  const { title: activeTitle, more } = filterButtonLabel(props)
  const title = active ? activeTitle : 'All books'
  const source = sources.find(({ uuid }) => uuid === sourceFilter)
  return (
    <DropdownMenu.Root>
      <DropdownMenu.Trigger>
        <CapsuleMenuButton
          title={title}
          more={more}
          active={active}
          accessibilityLabel={`Filter: ${title}${more ? `, and ${more} more` : ''}`}
        />
      </DropdownMenu.Trigger>
      <DropdownMenu.Content>
        <CheckItem label="Show All" checked={!active} onChoose={() => active && props.onReset()} />
        <DropdownMenu.Group>
          <DropdownMenu.Label>Format</DropdownMenu.Label>
          {checkItems(FORMAT_CHOICES, props.formatFilter, props.onFormatFilterChange)}
        </DropdownMenu.Group>
        <DropdownMenu.Group>
          <DropdownMenu.Label>Status</DropdownMenu.Label>
          {checkItems(STATUS_CHOICES, props.statusFilter, (value) =>
            props.onStatusFilterChange(value ?? 'all'),
          )}
        </DropdownMenu.Group>
        {showDownloadFilter && (
          <DropdownMenu.Group>
            <DropdownMenu.Label>On This Device</DropdownMenu.Label>
            {checkItems(DEVICE_CHOICES, props.downloadFilter, (value) =>
              props.onDownloadFilterChange(value ?? 'all'),
            )}
          </DropdownMenu.Group>
        )}
        {sources.length > 0 && (
          <DropdownMenu.Sub>
            <DropdownMenu.SubTrigger>
              <DropdownMenu.ItemTitle>Source</DropdownMenu.ItemTitle>
              {source && <DropdownMenu.ItemSubtitle>{source.name}</DropdownMenu.ItemSubtitle>}
            </DropdownMenu.SubTrigger>
            <DropdownMenu.SubContent>
              {checkItems(
                sources.map(({ uuid, name }) => ({ label: name, value: uuid })),
                sourceFilter,
                props.onSourceFilterChange,
              )}
            </DropdownMenu.SubContent>
          </DropdownMenu.Sub>
        )}
      </DropdownMenu.Content>
    </DropdownMenu.Root>
  )
})

const SortMenu = memo(function SortMenu({ sortBy, sortDirection, onSortByChange }: SortMenuProps) {
  const key = sortLabel(sortBy)
  const direction = sortDirectionLabel(sortBy, sortDirection)
  return (
    <DropdownMenu.Root>
      <DropdownMenu.Trigger>
        <CapsuleMenuButton title={`${key} ${direction}`} accessibilityLabel={`Sort: ${key}, ${direction}`} />
      </DropdownMenu.Trigger>
      <DropdownMenu.Content>
        <DropdownMenu.Group>
          {SORT_CHOICES.map(({ label, value }) => (
            <CheckItem
              key={value}
              label={label}
              checked={value === sortBy}
              symbol={value === sortBy ? sortDirectionSymbol(sortDirection) : undefined}
              onChoose={() => onSortByChange(value)}
            />
          ))}
        </DropdownMenu.Group>
      </DropdownMenu.Content>
    </DropdownMenu.Root>
  )
})

function BookCount({ activeFilterCount, searching, filteredCount, totalCount, isUpdating }: BookCountProps) {
  if (totalCount === undefined) return null
  const total = totalCount.toLocaleString()
  const count = activeFilterCount > 0 || searching ? `${filteredCount.toLocaleString()} of ${total}` : total
  const noun = totalCount === 1 ? 'book' : 'books'
  return (
    <View
      role="status"
      accessibilityLabel={`${count} ${noun}${isUpdating ? ', updating' : ''}`}
      className="min-w-0 flex-1 flex-row items-center justify-end gap-1.5"
    >
      {isUpdating && <ActivityIndicator aria-hidden size={14} />}
      <Text
        variant="muted"
        numberOfLines={1}
        adjustsFontSizeToFit
        minimumFontScale={0.75}
        className={cn('shrink text-sm tabular-nums', isUpdating && 'opacity-45')}
      >
        {count}
      </Text>
      {/* Of a change, screen readers read the texts and not the label */}
      <Text className="sr-only">{noun}</Text>
    </View>
  )
}

/** The filter menu, the sort menu and the count, above a list of books. It holds no state. */
export function LibraryFilterSection(props: FilterBarProps) {
  // Each menu gets only its own props: an open menu is slow to render again while the list loads
  const {
    sortBy,
    sortDirection,
    onSortByChange,
    isUpdating,
    filteredCount,
    totalCount,
    searching,
    ...filters
  } = props
  return (
    <View className="flex-row items-center gap-2">
      <View className="max-w-1/2">
        <FilterMenu {...filters} />
      </View>
      <View className="max-w-[45%]">
        <SortMenu {...{ sortBy, sortDirection, onSortByChange }} />
      </View>
      <BookCount
        {...{ isUpdating, filteredCount, totalCount, searching }}
        activeFilterCount={filters.activeFilterCount}
      />
    </View>
  )
}
