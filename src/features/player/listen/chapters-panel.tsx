import { LegendList, type LegendListRef } from '@legendapp/list/react-native'
import { memo, type ReactNode, useEffect, useRef } from 'react'
import { ActivityIndicator, Pressable, View } from 'react-native'
import type { ListChapter } from '#app/features/player/book-chapters.ts'
import { BOOK_LIST_FLASH_PROPS, LIST_STYLE } from '#app/ui/lists/list-tuning.ts'
import { Text } from '#app/ui/text/text.tsx'
import { GlassCard } from '#app/ui/theme/glass.tsx'
import { cn } from '#app/ui/theme/variants.ts'

const rowHeight = 56
/** The current chapter comes to rest as the fourth row. */
const rowsAbove = 3

function ListenPanelWrapper({
  isEmpty,
  emptyMessage,
  className,
  children,
}: {
  isEmpty: boolean
  emptyMessage: string
  className?: string
  children?: ReactNode
}) {
  if (!isEmpty) return <View className={cn('min-h-0 flex-1', className)}>{children}</View>
  return (
    <View className="flex-1 py-4">
      <GlassCard className="p-4">
        <Text className="text-muted-foreground text-sm">{emptyMessage}</Text>
      </GlassCard>
    </View>
  )
}

type RowProps = {
  chapter: ListChapter
  isCurrent: boolean
  isNavigating: boolean
  onSelectChapter: (index: number) => void
}

const ChapterRow = memo(function ChapterRow({ chapter, isCurrent, isNavigating, onSelectChapter }: RowProps) {
  const { title, depth, durationLabel, index } = chapter
  return (
    <Pressable
      role="button"
      accessibilityLabel={durationLabel ? `${title}, ${durationLabel}` : title}
      accessibilityHint="Jump to chapter"
      aria-current={isCurrent}
      className={cn(
        'border-border/60 hover:bg-secondary/50 min-h-14 flex-row items-center gap-3 border-b px-4 py-2 -outline-offset-2',
        isCurrent && 'bg-secondary hover:bg-secondary',
      )}
      // Not `disabled`, which would drop the keyboard's focus
      onPress={() => !isCurrent && !isNavigating && onSelectChapter(index)}
    >
      <View className="flex-1" style={{ paddingStart: depth * 14 }}>
        <Text numberOfLines={2} className={cn('text-sm', isCurrent ? 'font-semibold' : 'font-medium')}>
          {title}
        </Text>
        {isCurrent && <Text className="text-muted-foreground text-xs">Current</Text>}
      </View>
      {isCurrent && isNavigating ? (
        <ActivityIndicator aria-hidden size="small" color="gray" />
      ) : (
        <Text className="text-muted-foreground text-xs tabular-nums">{durationLabel}</Text>
      )}
    </Pressable>
  )
})

export function ListenChaptersPanel({
  chapters,
  currentChapterIndex,
  isNavigating,
  onSelectChapter,
}: Omit<RowProps, 'chapter' | 'isCurrent'> & { chapters: ListChapter[]; currentChapterIndex: number }) {
  const list = useRef<LegendListRef>(null)
  useEffect(() => {
    if (currentChapterIndex <= 0) return undefined
    const index = Math.max(0, currentChapterIndex - rowsAbove)
    const timer = setTimeout(() => void list.current?.scrollToIndex({ index, animated: false }), 50)
    return () => clearTimeout(timer)
  }, [currentChapterIndex])
  return (
    <ListenPanelWrapper
      isEmpty={chapters.length === 0}
      emptyMessage="No chapter list available yet."
      className="pt-4"
    >
      <GlassCard className="flex-1">
        <LegendList
          {...BOOK_LIST_FLASH_PROPS}
          ref={list}
          style={LIST_STYLE}
          data={chapters}
          extraData={`${currentChapterIndex} ${isNavigating}`}
          estimatedItemSize={rowHeight}
          keyExtractor={({ href, index }) => `${href}-${index}`}
          renderItem={({ item }) => (
            <ChapterRow
              chapter={item}
              isCurrent={item.index === currentChapterIndex}
              isNavigating={isNavigating}
              onSelectChapter={onSelectChapter}
            />
          )}
        />
      </GlassCard>
    </ListenPanelWrapper>
  )
}
