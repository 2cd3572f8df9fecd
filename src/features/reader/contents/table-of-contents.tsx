import { type ComponentRef, useRef } from 'react'
import { type ScrollViewInstance, View } from 'react-native'
import { locateLink } from '#app/core/native/native-player.ts'
import { getCurrentTrackIndex } from '#app/features/playback/selectors.ts'
import { getTracks } from '#app/features/playback/selectors.ts'
import { chapterHolding, useChapterPages } from '#app/features/playback/text-chapters.ts'
import { usePlaybackPosition } from '#app/features/playback/use-clock.ts'
import { useCurrentlyPlayingBook } from '#app/features/player/use-currently-playing-book.ts'
import { useVoduroBook } from '#app/features/reader/book-context.ts'
import { isSameChapter } from '#app/lib/publication/hrefs.ts'
import { splitTimeFragment, withTimeFragment } from '#app/lib/publication/time-fragments.ts'
import { flattenToc, hrefOf, resolveBookToc } from '#app/lib/publication/toc.ts'
import type { TocEntry } from '#app/lib/publication/toc.ts'
import { navItemPressed, playerTrackChanged } from '#app/store/actions.ts'
import { useAppDispatch, useAppSelector } from '#app/store/hooks.ts'
import { focusPageNext } from '#app/ui/sheets/focus-return.ts'
import { ToolbarListInset, ToolbarListRow, ToolbarScrollView } from './list-pieces.tsx'
import { currentAudioEntry } from './list-rules.ts'

const CURRENT_ENTRY_OFFSET = 40

type Closable = { onClose: () => void }

/** Nested entries, scrolled so that the current one is in view. */
function EntryList({
  entries,
  current,
  hintFor,
  onPress,
}: {
  entries: readonly TocEntry[]
  current: TocEntry | undefined
  hintFor: (isCurrent: boolean) => string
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
            <ToolbarListInset
              key={index}
              ref={isCurrent ? currentRow : undefined}
              style={{ marginStart: Math.min(depth, 6) * 16 }}
            >
              <ToolbarListRow
                title={link.title || 'Untitled'}
                isCurrent={isCurrent}
                accessibilityHint={hintFor(isCurrent)}
                onPress={() => onPress(link)}
              />
            </ToolbarListInset>
          )
        })}
      </View>
    </ToolbarScrollView>
  )
}

export function TableOfContents({ onClose }: Closable) {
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
  return (
    <EntryList
      entries={toc}
      current={current}
      hintFor={(isCurrent) => (isCurrent ? 'Current section' : 'Jump to this section')}
      onPress={(entry) => void jump(entry)}
    />
  )
}

export function TrackLisk({ onClose }: Closable) {
  const dispatch = useAppDispatch()
  const { book } = useCurrentlyPlayingBook()
  const tracks = useAppSelector(getTracks)
  const trackIndex = useAppSelector(getCurrentTrackIndex)
  const position = usePlaybackPosition()
  if (!book) return null
  const { toc, manifest } = resolveBookToc(
    book,
    'audio',
    tracks.map(({ relativeUri, title }) => ({ href: withTimeFragment(relativeUri, 0), title })),
  )
  const current = currentAudioEntry(
    toc,
    manifest?.readingOrder?.map(({ href }) => href) ?? [],
    trackIndex,
    position,
  )
  const jump = (entry: TocEntry) => {
    const href = hrefOf(entry)
    if (entry === current || !href) return
    const { baseHref, seconds } = splitTimeFragment(href)
    dispatch(playerTrackChanged({ relativeUri: baseHref, position: seconds }))
    onClose()
  }
  return <EntryList entries={toc} current={current} hintFor={() => 'Play from this chapter'} onPress={jump} />
}
