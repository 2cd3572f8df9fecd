import { memo } from 'react'
import { ActivityIndicator, Pressable, View } from 'react-native'
import { orderChapters } from '#app/features/serials/serial-kinds.ts'
import { getFallbackChapterTitle } from '#app/lib/publication/toc.ts'
import type { ChapterOrder, ChapterList } from '#app/routes/book/chapters.ts'
import { Icon } from '#app/ui/icons/icon.tsx'
import { RowChevron } from '#app/ui/icons/platform-icons.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { ChoiceMenu } from '#app/ui/menus/choice-menu.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'
import { EmptyNote } from './pieces.tsx'

const ORDERS = [
  { value: 'oldest', label: 'Oldest First' },
  { value: 'newest', label: 'Newest First' },
] as const

function ChapterOrderMenu({
  order,
  onChange,
}: {
  order: ChapterOrder
  onChange: (order: ChapterOrder) => void
}) {
  const label = ORDERS.find(({ value }) => value === order)?.label
  return (
    <ChoiceMenu options={ORDERS} selected={order} onSelect={onChange}>
      <Pressable
        role="button"
        accessibilityLabel={`Chapter order, ${label}`}
        className="min-h-8 flex-row items-center gap-1 active:opacity-60"
      >
        <Text className="text-primary text-xs font-medium">{label}</Text>
        <Icon name="chevron.up.chevron.down" size={13} className="text-primary" />
      </Pressable>
    </ChoiceMenu>
  )
}

export type ChaptersProps = ChapterList & {
  /** The index of the current chapter, or -1. */
  currentIndex: number
  isLoadingChapters: boolean
  canDownloadChapters: boolean
  /** Set when the chapters are those of a linked copy. */
  chaptersFromLabel: string | null
  chapterOrder?: ChapterOrder
  /** Set only for serials. */
  onChangeChapterOrder?: (order: ChapterOrder) => void
  isBookCompleted: boolean
  navigatingChapterHref: string | null
  onOpenChapter: (href: string) => void
}

function footerText(props: ChaptersProps): string | undefined {
  const { isLoadingChapters, flattenedChapters, canDownloadChapters, chaptersFromLabel } = props
  if (isLoadingChapters) return 'Loading chapters…'
  if (!flattenedChapters.length)
    return canDownloadChapters ? 'Download a format to browse chapters' : undefined
  return chaptersFromLabel
    ? `${chaptersFromLabel}. Tap a chapter to open it there.`
    : 'Tap a chapter to jump to it'
}

const PLACEHOLDER_WIDTHS = ['70%', '58%', '46%', '70%', '58%', '46%'] as const

export function ChaptersSection(props: ChaptersProps) {
  const { flattenedChapters, currentIndex, onChangeChapterOrder, navigatingChapterHref } = props
  const order = (onChangeChapterOrder && props.chapterOrder) ?? 'oldest'
  const orderMenu = onChangeChapterOrder && flattenedChapters.length > 1 && (
    <ChapterOrderMenu order={order} onChange={onChangeChapterOrder} />
  )
  return (
    <ListSection header="Chapters" headerAccessory={orderMenu} footer={footerText(props)}>
      {props.isLoadingChapters && (
        <View className="gap-5 p-5 opacity-50">
          {PLACEHOLDER_WIDTHS.map((maxWidth, index) => (
            <View key={index} className="bg-secondary h-3.75 rounded-md" style={{ maxWidth }} />
          ))}
        </View>
      )}
      {!props.isLoadingChapters && !flattenedChapters.length && (
        <EmptyNote>
          {props.canDownloadChapters ? 'No chapter list available yet.' : 'This book has no chapter list.'}
        </EmptyNote>
      )}
      {orderChapters(flattenedChapters, order).map(({ chapter: { link, depth }, index }) => {
        const locators = props.chapterLocatorMap.get(link.href)
        return (
          <ChapterRow
            key={index}
            href={link.href}
            title={link.title || getFallbackChapterTitle(link.href)}
            depth={depth}
            openable={!!(locators?.readLocator ?? locators?.listenLocator)}
            selected={index === currentIndex}
            finished={props.isBookCompleted || index < currentIndex}
            busy={navigatingChapterHref !== null}
            opening={navigatingChapterHref === link.href}
            onOpen={props.onOpenChapter}
          />
        )
      })}
    </ListSection>
  )
}

const ChapterRow = memo(function ChapterRow({
  href,
  title,
  depth,
  openable,
  selected,
  finished,
  busy,
  opening,
  onOpen,
}: {
  href: string
  title: string
  depth: number
  openable: boolean
  selected: boolean
  finished: boolean
  busy: boolean
  opening: boolean
  onOpen: (href: string) => void
}) {
  return (
    <Pressable
      role="button"
      accessibilityLabel={title}
      aria-current={selected}
      disabled={!openable || busy}
      onPress={() => onOpen(href)}
      // Serials have thousands of chapters, so the browser lays out only the visible ones
      className={cn(
        'min-h-12 flex-row items-center gap-2 py-2.5 ps-5 pe-4 -outline-offset-2 [contain-intrinsic-size:auto_48px] [content-visibility:auto]',
        selected && 'bg-primary/10',
        openable ? 'hover:bg-foreground/5 active:opacity-70' : 'opacity-40',
      )}
    >
      <View className="min-w-0 flex-1" style={{ paddingStart: 16 * depth }}>
        <Text numberOfLines={2} className={cn('text-sm', selected && 'text-primary font-semibold')}>
          {title}
        </Text>
        {selected && <Text className="text-primary text-xs opacity-70">Current position</Text>}
      </View>
      {opening && <ActivityIndicator size="small" colorClassName="accent-primary" />}
      {!opening && finished && (
        <Icon name="checkmark" size={16} accessibilityLabel="Finished" className="text-primary" />
      )}
      {!opening && openable && <RowChevron />}
    </Pressable>
  )
})
