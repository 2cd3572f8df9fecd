import { type ComponentRef, useRef } from 'react'
import { type ScrollViewInstance, View } from 'react-native'
import { locateLink } from '#app/core/native/native-player.ts'
import { chapterHolding, useChapterPages } from '#app/features/playback/text-chapters.ts'
import { useVoduroBook } from '#app/features/reader/book-context.ts'
import { isSameChapter } from '#app/lib/publication/hrefs.ts'
import { flattenToc, hrefOf, resolveBookToc } from '#app/lib/publication/toc.ts'
import type { TocEntry } from '#app/lib/publication/toc.ts'
import { navItemPressed } from '#app/store/actions.ts'
import { useAppDispatch } from '#app/store/hooks.ts'
import { focusPageNext } from '#app/ui/sheets/focus-return.ts'
import { ToolbarListInset, ToolbarListRow, ToolbarScrollView } from './list-pieces.tsx'

const CURRENT_ENTRY_OFFSET = 40

/** Nested entries, scrolled so that the current one is in view. */
function EntryList({
  entries,
  current,
  onPress,
}: {
  entries: readonly TocEntry[]
  current: TocEntry | undefined
  onPress: (entry: TocEntry) => void
}) {
  const scroller = useRef<ScrollViewInstance>(null)
  const content = useRef<ComponentRef<typeof View>>(null)
  const currentRow = useRef<ComponentRef<typeof View>>(null)
  const revealCurrent = () => {
    if (!content.current) return
    currentRow.current?.measureLayout(content.current, (_x, y) =>
      scroller.current?.scrollTo({ y: Math.max(0, y - CURRENT_ENTRY_OFFSET), animated: false }),
    )
  }
  return (
    <ToolbarScrollView ref={scroller} onLayout={revealCurrent}>
      <View ref={content}>
        {flattenToc(entries).map(({ link, depth }, index) => {
          const isCurrent = link === current
          return (
            // oxlint-disable-next-line react/no-array-index-key -- entries can repeat, and never move
            <ToolbarListInset
              key={index}
              ref={isCurrent ? currentRow : undefined}
              style={{ marginStart: Math.min(depth, 6) * 16 }}
            >
              <ToolbarListRow
                title={link.title || 'Untitled'}
                isCurrent={isCurrent}
                accessibilityHint={isCurrent ? 'Current section' : 'Jump to this section'}
                onPress={() => onPress(link)}
              />
            </ToolbarListInset>
          )
        })}
      </View>
    </ToolbarScrollView>
  )
}

export function TableOfContents({ onClose }: { onClose: () => void }) {
  const dispatch = useAppDispatch()
  const { book, placeOnPage } = useVoduroBook()
  const { toc } = resolveBookToc(book, 'text')
  const pages = useChapterPages(book?.uuid, toc)
  if (!book) return null
  const here = placeOnPage?.() ?? book.position?.locator
  const inFile = flattenToc(toc)
    .map(({ link }) => link)
    .filter(({ href }) => here && href && isSameChapter(href, here.href))
  const current = here && chapterHolding(here, inFile, pages)
  const jump = async (entry: TocEntry) => {
    const href = hrefOf(entry)
    const locator = href && (await locateLink(book.uuid, { href }).catch(() => null))
    if (!locator) return
    dispatch(navItemPressed({ bookUuid: book.uuid, locator, timestamp: Date.now() }))
    focusPageNext()
    onClose()
  }
  return <EntryList entries={toc} current={current} onPress={(entry) => void jump(entry)} />
}
