import { clamp } from 'es-toolkit/math'
import { type ComponentRef, useEffect, useRef } from 'react'
import { ActivityIndicator, Keyboard, Pressable, TextInput, useWindowDimensions, View } from 'react-native'
import { DeepView, type DeepViewTarget } from '#app/features/deep-view/sheet/deep-view.tsx'
import type { Locator } from '#app/lib/publication/locator.ts'
import { useAnnouncement } from '#app/ui/accessibility/announce.ts'
import { useHapticsSetting } from '#app/ui/controls/haptics.ts'
import { IconButton } from '#app/ui/controls/icon-button.tsx'
import { SheetSearchField } from '#app/ui/controls/search-field.tsx'
import { Icon } from '#app/ui/icons/icon.tsx'
import { focusPageNext } from '#app/ui/sheets/focus-return.ts'
import { TrueSheet, type TrueSheetHandle, useSheetSurfaceProps } from '#app/ui/sheets/true-sheet.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { SearchResults } from './search-results.tsx'
import { SHORTEST_QUERY } from './search-text.ts'

/** The height of the field and of the buttons that lead to other results. */
const CONTROLS_HEIGHT = 128
/** How much of the window the sheet covers while the page shows a result. A phone on its side is flat. */
export const collapsedShare = (windowHeight: number): number =>
  clamp(CONTROLS_HEIGHT / windowHeight, 0.22, 0.6)
const COLLAPSED = 0
const EXPANDED = 2
const PLACEHOLDER = 'Search in book'

export type SearchPage = 'search' | 'deepView'
export type SearchSheetProps = {
  page: SearchPage
  onPageChange: (page: SearchPage) => void
  deepView: DeepViewTarget
  results: readonly Locator[]
  activeIndex: number
  isSearching: boolean
  query: string
  error: string | null
  onQueryChange: (text: string) => void
  onResultSelect: (index: number) => void
  onPrevious: () => void
  onNext: () => void
  onDismiss: () => void
}

/** Presents itself when mounted. It drops to its lowest height for a result, so that the page shows. */
export function SearchSheet({
  page,
  onPageChange,
  deepView,
  results,
  activeIndex,
  isSearching,
  query,
  error,
  onQueryChange,
  onResultSelect,
  onPrevious,
  onNext,
  onDismiss,
}: SearchSheetProps) {
  const sheet = useRef<TrueSheetHandle>(null)
  const field = useRef<ComponentRef<typeof TextInput>>(null)
  const surface = useSheetSurfaceProps()
  const window = useWindowDimensions()
  const { selectionAsync } = useHapticsSetting()
  useEffect(() => sheet.current?.present(), [])

  const expand = () => sheet.current?.resize(EXPANDED)
  const showPage = (move: () => void) => {
    void selectionAsync()
    Keyboard.dismiss()
    sheet.current?.resize(COLLAPSED)
    move()
    focusPageNext()
  }
  const close = () => {
    Keyboard.dismiss()
    void sheet.current?.dismiss()
  }
  const openDeepView = () => {
    Keyboard.dismiss()
    onPageChange('deepView')
    expand()
  }
  const refocus = () => field.current?.focus()
  const fieldProps = {
    ref: field,
    value: query,
    onChangeText: onQueryChange,
    placeholder: PLACEHOLDER,
    onFocus: expand,
    onClear: () => {
      expand()
      refocus()
    },
  }
  const stepButton = (label: string, icon: string, step: () => void) => (
    <IconButton
      icon={icon}
      iconSize={22}
      accessibilityLabel={label}
      disabled={results.length <= 1}
      onPress={() => showPage(step)}
    />
  )
  // Nothing is searched for the first letter, so there is no result to tell of yet
  const wasSearched = !isSearching && query.trim().length >= SHORTEST_QUERY
  const count = results.length ? `${activeIndex + 1} of ${results.length}` : 'No results'
  const outcome = error ? `Error: ${error}` : count
  useAnnouncement(wasSearched ? outcome : undefined)
  const searchPage = (
    <>
      <View className="flex-row items-center gap-1 px-4 py-1">
        <SheetSearchField {...fieldProps} onCancel={close} />
      </View>
      {wasSearched && (
        <View className="min-h-11 flex-row items-center ps-5 pe-3">
          <Text variant="muted" className="flex-1 text-sm tabular-nums">
            {outcome}
          </Text>
          {results.length > 0 && (
            <>
              {stepButton('Previous result', 'chevron.up', onPrevious)}
              {stepButton('Next result', 'chevron.down', onNext)}
            </>
          )}
        </View>
      )}
      <Pressable
        role="button"
        accessibilityLabel="Open Deep View"
        onPress={openDeepView}
        className="border-border/60 hover:bg-secondary/60 min-h-12 flex-row items-center gap-3 border-b px-5"
      >
        <Icon name="sparkles" size={18} className="text-primary" />
        <Text className="flex-1">Deep View</Text>
        <Icon name="chevron.right" size={16} className="text-muted-foreground" />
      </Pressable>
      {isSearching && (
        <ActivityIndicator
          accessibilityLabel="Searching"
          size="small"
          className="py-4"
          colorClassName="accent-muted-foreground"
        />
      )}
      {!isSearching && results.length > 0 && (
        <SearchResults
          results={results}
          activeIndex={activeIndex}
          query={query.trim()}
          onSelect={(index) => showPage(() => onResultSelect(index))}
        />
      )}
    </>
  )

  return (
    <TrueSheet
      ref={sheet}
      label={PLACEHOLDER}
      detents={[collapsedShare(window.height), 0.6, 1]}
      initialDetentIndex={EXPANDED}
      dimmedDetentIndex={1}
      grabber
      scrollable
      onDidPresent={refocus}
      onDidDismiss={onDismiss}
      {...surface}
    >
      {page === 'deepView' ? (
        <DeepView
          bookUuid={deepView.bookUuid}
          onBack={() => onPageChange('search')}
          onClose={close}
          onNavigate={(locator, name) => showPage(() => deepView.onNavigate(locator, name))}
        />
      ) : (
        searchPage
      )}
    </TrueSheet>
  )
}
