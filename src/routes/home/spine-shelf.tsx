import { memo } from 'react'
import { View } from 'react-native'
import { BookCover } from '#app/features/covers/book-cover.tsx'
import { entryCoverBooks } from '#app/features/covers/entry-formats.ts'
import { BookMenuCell } from '#app/features/shelves/book-menu-cell.tsx'
import { getAuthorNames } from '#app/features/shelves/book-text.ts'
import { homeBookKindForBook, shelfBoxOf } from '#app/features/shelves/layouts.ts'
import { HomeMetaRow } from '#app/features/shelves/marks.tsx'
import { homeArtScale, isAccessibilityTextSize } from '#app/features/shelves/metrics.ts'
import type { ShelfProps } from '#app/features/shelves/poster-shelf.tsx'
import { useShelfOpener } from '#app/features/shelves/shelf-opener.ts'
import { ShelfScroller } from '#app/features/shelves/shelf-scroller.tsx'
import { useHomeShelfMetrics } from '#app/features/shelves/use-metrics.ts'
import { coverWidthForHeight } from '#app/ui/covers/cover-metrics.ts'
import { ShelfHeading } from '#app/ui/covers/shelf-heading.tsx'
import { useFontScale } from '#app/ui/text/text-scaling.ts'
import { Text } from '#app/ui/text/text.tsx'
import { useColorTheme } from '#app/ui/theme/color-theme.ts'
import { SPINE, spineGroups } from './spine-layout.ts'
import { Lying, Slipcase, Standing } from './spines.tsx'

const MOST_BOOKS = 25
const lightWood = { backgroundColor: '#d3b083', borderTopColor: '#e4c9a4', borderBottomColor: '#ac8556' }
const darkWood = { backgroundColor: '#4a3625', borderTopColor: '#6f543a', borderBottomColor: '#2f2116' }

/**
 * Shows books on a wooden shelf: the first with its cover, the others as standing spines, lying stacks or slipcases.
 */
export const HomeSpineShelf = memo(function HomeSpineShelf({ label, href, books, count }: ShelfProps) {
  const metrics = useHomeShelfMetrics()
  const fontScale = useFontScale()
  const { dark } = useColorTheme()
  const open = useShelfOpener(href)
  const [lead, ...rest] = books.slice(0, MOST_BOOKS)
  if (!lead) return null

  const z = homeArtScale(fontScale)
  const largeText = isAccessibilityTextSize(fontScale)
  const leadKind = homeBookKindForBook(lead)
  const kinds = rest.map(homeBookKindForBook)
  const square = shelfBoxOf([leadKind, ...kinds]) === 'square'
  const height = Math.round((square ? SPINE.flatWidth : SPINE.standHeight) * z)
  const width = square ? height : coverWidthForHeight(height)
  const coverKind = leadKind === 'audio' ? 'audio' : 'ebook'

  return (
    <View style={{ gap: metrics.headingToCardGap }}>
      <ShelfHeading label={label} count={count} metrics={metrics} onPress={open} />
      <ShelfScroller
        role="group"
        label={`${label} books`}
        paddingStart={20}
        paddingEnd={20}
        contentStyle={{ flexGrow: 1 }}
      >
        <View className="grow pb-2">
          <View className="flex-row items-end" style={{ gap: SPINE.gap * z }}>
            {/* A square cover in the tall box would float above the plank */}
            <BookMenuCell book={lead} style={{ width, height: coverKind === 'audio' ? width : height }}>
              <BookCover
                book={entryCoverBooks(lead)[coverKind]}
                kind={coverKind}
                displayWidth={width}
                fitWhole
                radius={4}
              />
            </BookMenuCell>
            {spineGroups(kinds).map((group) => {
              if (group.type === 'stand') {
                const book = rest[group.index]!
                const Piece = kinds[group.index] === 'readaloud' ? Slipcase : Standing
                return <Piece key={book.uuid} book={book} z={z} />
              }
              const stack = group.indices.map((index) => rest[index]!)
              return (
                <View key={stack[0]!.uuid} className="flex-col-reverse" style={{ gap: SPINE.stackGap * z }}>
                  {stack.map((book) => (
                    <Lying key={book.uuid} book={book} z={z} />
                  ))}
                </View>
              )
            })}
          </View>
          <View
            className="-mx-2.5 h-3 rounded-xs border-t border-b-3 shadow-md shadow-black/25"
            style={dark ? darkWood : lightWood}
          />
          {!largeText && (
            <View className="mt-3 flex-row items-start gap-3.5" style={{ width: 350 * z }}>
              <HomeMetaRow book={lead} width={width} />
              <Text numberOfLines={2} className="flex-1 text-sm font-semibold">
                {lead.title}
              </Text>
            </View>
          )}
        </View>
      </ShelfScroller>
      {largeText && (
        <View className="gap-1 ps-1">
          <HomeMetaRow book={lead} inline />
          <Text className="font-semibold">{lead.title}</Text>
          {lead.authors.length > 0 && <Text variant="muted">{getAuthorNames(lead)}</Text>}
        </View>
      )}
    </View>
  )
})
