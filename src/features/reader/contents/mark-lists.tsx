import { skipToken } from '@reduxjs/toolkit/query'
import { type ReactNode, useEffect, useMemo } from 'react'
import { View } from 'react-native'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { useGetBookPositionsQuery } from '#app/features/library/book-endpoints.ts'
import { placeIn } from '#app/features/positions/project-spot.ts'
import { useVoduroBook } from '#app/features/reader/book-context.ts'
import { useReadingPreferences } from '#app/features/reader/settings/reading-preferences.ts'
import { isAudioLocator } from '#app/lib/publication/locator-fractions.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import { pageNumberOf } from '#app/lib/publication/pages.ts'
import { getHrefChapterTitle, resolveBookToc } from '#app/lib/publication/toc.ts'
import { addTypefacesToApp } from '#app/platform/reader/document/typefaces.ts'
import { IN_BROWSER } from '#app/platform/system.ts'
import { bookmarkPressed } from '#app/store/actions.ts'
import { useAppDispatch } from '#app/store/hooks.ts'
import { SwipeDeleteRow } from '#app/ui/lists/swipe-delete.tsx'
import { ActionMenu } from '#app/ui/menus/action-menu.tsx'
import { focusPageNext } from '#app/ui/sheets/focus-return.ts'
import { Text } from '#app/ui/text/text.tsx'
import { useColorTheme } from '#app/ui/theme/color-theme.ts'
import {
  useDeleteBookmarksMutation,
  useGetBookBookmarksQuery,
  useDeleteHighlightMutation,
  useGetBookHighlightsQuery,
  useUpdateHighlightMutation,
} from './endpoints.ts'
import { HIGHLIGHT_COLORS, highlightTints, highlightUnderlines } from './highlight-colors.ts'
import { ToolbarEmptyState, ToolbarListInset, ToolbarListRow, ToolbarScrollView } from './list-pieces.tsx'

type Marks = readonly { locator: Locator }[] | undefined

function useLocatorChapterTitles(book: EntryBook | undefined, entries: Marks): (string | null)[] {
  const { toc } = resolveBookToc(book, 'text')
  return useMemo(
    () => (entries ?? []).map(({ locator }) => getHrefChapterTitle(locator.href, toc)),
    [entries, toc],
  )
}

function useMarkRows(marks: Marks) {
  const dispatch = useAppDispatch()
  const { bookUuid, format, book } = useVoduroBook()
  const { data: positions } = useGetBookPositionsQuery(
    bookUuid && format && format !== 'audiobook' ? { bookUuid, format } : skipToken,
  )
  // A bookmark that was set while listening has its place in the text too
  const places = useMemo(
    () =>
      marks?.map(({ locator }) => ({
        locator: book && isAudioLocator(locator) ? placeIn(book, locator, 'ebook', positions) : locator,
      })),
    [book, marks, positions],
  )
  const titles = useLocatorChapterTitles(book, places)
  return (index: number) => {
    const { locator } = places![index]!
    const page = pageNumberOf(locator, positions)
    return {
      title: titles[index] ?? 'Untitled',
      pageLabel: page ? `Page ${page}` : undefined,
      onPress: () => {
        if (!bookUuid) return
        dispatch(bookmarkPressed({ bookUuid, locator, timestamp: Date.now() }))
        focusPageNext()
      },
    }
  }
}

const MarkRow = ({
  title,
  pageLabel,
  onPress,
  children,
}: {
  title: string
  pageLabel?: string
  onPress: () => void
  children?: ReactNode
}) => (
  <ToolbarListRow title={title} onPress={onPress}>
    {!!pageLabel && (
      <Text variant="muted" className="text-muted-foreground text-xs">
        {pageLabel}
      </Text>
    )}
    {children}
  </ToolbarListRow>
)

export function Bookmarks() {
  const { bookUuid } = useVoduroBook()
  const { currentData: bookmarks } = useGetBookBookmarksQuery(bookUuid ? { bookUuid } : skipToken)
  const [remove] = useDeleteBookmarksMutation()
  const rowOf = useMarkRows(bookmarks)
  if (!bookmarks) return null
  if (!bookmarks.length)
    return (
      <ToolbarEmptyState message="No bookmarks yet! Try adding some by pressing the bookmark icon in the toolbar." />
    )
  return (
    <ToolbarScrollView>
      {bookmarks.map((bookmark, index) => (
        <SwipeDeleteRow key={bookmark.uuid} onDelete={() => void remove({ bookmarkUuids: [bookmark.uuid] })}>
          <ToolbarListInset variant="surface">
            <MarkRow {...rowOf(index)} />
          </ToolbarListInset>
        </SwipeDeleteRow>
      ))}
    </ToolbarScrollView>
  )
}

/** Recolours or deletes a highlight. Its menu on the page opens by a press on the words, which no key can do. */
function HighlightMenu({ uuid, color, words = '' }: { uuid: string; color: string; words?: string }) {
  const [update] = useUpdateHighlightMutation()
  const [remove] = useDeleteHighlightMutation()
  return (
    <ActionMenu
      label={`Options of the ${color} highlight “${words}”`}
      actions={[
        ...HIGHLIGHT_COLORS.map(({ key, name }) => ({
          title: name,
          checked: key === color,
          run: () => update({ highlightId: uuid, color: key }),
        })),
        { title: 'Delete highlight', icon: 'trash', destructive: true, run: () => remove({ uuid }) },
      ]}
    />
  )
}

export function Highlights() {
  const { bookUuid } = useVoduroBook()
  const { currentData: highlights } = useGetBookHighlightsQuery(bookUuid ? { bookUuid } : skipToken)
  const { fontFamily } = useReadingPreferences(bookUuid).preferences.typography
  const mode = useColorTheme().dark ? 'dark' : 'light'
  const rowOf = useMarkRows(highlights)
  useEffect(addTypefacesToApp, [])
  if (!highlights) return null
  if (!highlights.length)
    return (
      <ToolbarEmptyState
        message={`No highlights yet! Try adding some by ${IN_BROWSER ? 'selecting words in the text' : 'long pressing on the text to make a selection'}.`}
      />
    )
  return (
    <ToolbarScrollView>
      {highlights.map(({ uuid, locator, color }, index) => (
        <ToolbarListInset key={uuid} className="flex-row items-center">
          <View className="min-w-0 flex-1">
            <MarkRow
              {...rowOf(index)}
              {...(locator.locations?.position === undefined && { pageLabel: undefined })}
            >
              {!!locator.text?.highlight && (
                <Text className="mt-1 text-left text-sm font-normal">
                  <Text
                    className="underline"
                    style={{
                      fontFamily: `${JSON.stringify(fontFamily)}, Literata`,
                      backgroundColor: highlightTints[mode][color],
                      textDecorationColor: highlightUnderlines[mode][color],
                    }}
                  >
                    {locator.text.highlight}
                  </Text>
                </Text>
              )}
            </MarkRow>
          </View>
          <HighlightMenu uuid={uuid} color={color} words={locator.text?.highlight} />
        </ToolbarListInset>
      ))}
    </ToolbarScrollView>
  )
}
