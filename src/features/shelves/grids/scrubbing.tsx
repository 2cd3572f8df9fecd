import type { LegendListRef } from '@legendapp/list/react-native'
import { type ReactNode, useEffect, useMemo, useRef, useState } from 'react'
import { View } from 'react-native'
import type { SectionIndexEntry } from '#app/database/books/text.ts'
import { ContentColumn } from '#app/ui/layout/layout.tsx'
import { HAS_ALPHABET_STRIP } from '#app/ui/lists/list-tuning.ts'

/** The list doesn't jump to letters that follow each other faster than this. */
const SCRUB_REST_MS = 80

/**
 * Scrolls a list to the section that the user picks on the alphabet strip. A tap jumps at once. During a fast drag, a
 * skeleton covers the list, which jumps only when the finger rests, so that no rows are loaded for the letters in
 * between.
 */
export function useAlphabetScrubber(
  sectionIndex: readonly SectionIndexEntry[],
  { onJump }: { onJump?: (row: number) => void } = {},
) {
  const listRef = useRef<LegendListRef>(null)
  const restTimer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const [showSkeleton, setShowSkeleton] = useState(false)
  const sectionLetters = useMemo(
    () => (HAS_ALPHABET_STRIP ? sectionIndex.map(({ letter }) => letter) : []),
    [sectionIndex],
  )
  useEffect(() => () => clearTimeout(restTimer.current), [])

  const jump = (index: number) => {
    onJump?.(index)
    // The list's header belongs to the first section
    if (index === 0) void listRef.current?.scrollToOffset({ offset: 0, animated: false })
    // Without `viewPosition`, the list puts its last row at its lower edge, where the mini player covers it
    else void listRef.current?.scrollToIndex({ index, viewPosition: 0, animated: false })
  }
  const handleSelectSection = (letterIndex: number) => {
    const section = sectionIndex[letterIndex]
    if (!section) return
    const isDragging = restTimer.current !== undefined
    if (isDragging) setShowSkeleton(true)
    else jump(section.index)
    clearTimeout(restTimer.current)
    restTimer.current = setTimeout(() => {
      restTimer.current = undefined
      if (isDragging) jump(section.index)
      setShowSkeleton(false)
    }, SCRUB_REST_MS)
  }
  return { listRef, sectionLetters, handleSelectSection, showSkeleton }
}

/** Covers its parent with pulsing rows, and lets touches through. It appears at once and fades out. */
export const ScrubbingSkeletonOverlay = ({
  visible,
  rowCount,
  renderRow,
  topInset = 0,
}: {
  visible: boolean
  rowCount: number
  renderRow: (position: number) => ReactNode
  topInset?: number
}) => (
  <View
    aria-hidden
    className={`bg-background pointer-events-none absolute inset-0 overflow-hidden ${visible ? '' : 'opacity-0 transition-opacity duration-140'}`}
    style={{ paddingTop: topInset }}
  >
    {visible && (
      <ContentColumn className="opacity-85 motion-safe:animate-pulse">
        {Array.from({ length: rowCount }, (_, position) => (
          <View key={position}>{renderRow(position)}</View>
        ))}
      </ContentColumn>
    )}
  </View>
)
