import { LegendList, type LegendListRef } from '@legendapp/list/react-native'
import { useEffect, useRef, useState } from 'react'
import { Pressable } from 'react-native'
import type { Locator } from '#app/lib/publication/locator.ts'
import { LIST_STYLE } from '#app/ui/lists/list-tuning.ts'
import { useFontScale } from '#app/ui/text/text-scaling.ts'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'
import { highlightQuery, leadIn, placeLine } from './search-text.ts'

export function SearchResults({
  results,
  activeIndex,
  query,
  onSelect,
}: {
  results: readonly Locator[]
  activeIndex: number
  query: string
  onSelect: (index: number) => void
}) {
  const list = useRef<LegendListRef>(null)
  const [laidOut, setLaidOut] = useState(false)
  useEffect(() => {
    if (laidOut && activeIndex < results.length)
      void list.current?.scrollToIndex({ index: activeIndex, viewPosition: 0.3, animated: true })
  }, [activeIndex, results.length, laidOut])
  return (
    <LegendList
      ref={list}
      style={LIST_STYLE}
      data={results}
      extraData={activeIndex}
      recycleItems
      estimatedItemSize={84}
      keyboardShouldPersistTaps="handled"
      onLayout={() => setLaidOut(true)}
      keyExtractor={(_result, index) => `search-${index}`}
      renderItem={({ item, index }) => (
        <SearchResultRow
          result={item}
          isActive={index === activeIndex}
          query={query}
          onPress={() => onSelect(index)}
        />
      )}
    />
  )
}

function SearchResultRow({
  result,
  isActive,
  query,
  onPress,
}: {
  result: Locator
  isActive: boolean
  query: string
  onPress: () => void
}) {
  const fontScale = useFontScale()
  const { title, text } = result
  const match = text?.highlight ?? ''
  const runs = [
    ...highlightQuery(leadIn(text?.before?.trimStart() ?? ''), query),
    { text: match, emphasised: true },
    ...highlightQuery(text?.after ?? '', query),
  ]
  const place = placeLine(result)
  return (
    <Pressable
      role="button"
      accessibilityLabel={`Search result: ${match}${title ? ` in ${title}` : ''}`}
      // Tells the results apart when all of them are the same word
      accessibilityHint={runs.map((run) => run.text).join('')}
      aria-current={isActive}
      onPress={onPress}
      className={cn(
        'border-border/60 hover:bg-secondary/60 gap-1 border-b px-5 py-3',
        isActive && 'bg-accent/30',
      )}
    >
      {/* Large text needs more lines until the match */}
      <Text variant="muted" numberOfLines={Math.ceil(2 * fontScale)} className="text-sm">
        {runs.map((run, index) => (
          <Text key={index} className={run.emphasised ? 'text-foreground font-bold' : undefined}>
            {run.text}
          </Text>
        ))}
      </Text>
      {!!place && (
        <Text variant="muted" numberOfLines={1} className="text-xs">
          {place}
        </Text>
      )}
    </Pressable>
  )
}
