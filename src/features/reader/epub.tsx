import { useMemo, useEffect, useRef, useState } from 'react'
import { useWindowDimensions, View } from 'react-native'
import { retainPublication } from '#app/core/native/native-player.ts'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { useVoduroStatusBarHidden } from '#app/features/navigation/status-bar.ts'
import { ReaderAudioBars } from '#app/features/reader/chrome/audio-bars.tsx'
import { menuBarHeight, voduroWantsStatusBarHidden } from '#app/features/reader/chrome/chrome-rules.ts'
import { FootnoteSheet } from '#app/features/reader/chrome/footnote-sheet.tsx'
import { useOuterCover } from '#app/features/reader/chrome/outer-cover.ts'
import {
  MenusButton,
  PageLabel,
  WAY_BACK_HEIGHT,
  WayBackButton,
} from '#app/features/reader/chrome/page-overlays.tsx'
import { ReaderHeader } from '#app/features/reader/chrome/reader-header.tsx'
import { collapsedShare, SearchSheet } from '#app/features/reader/chrome/search-sheet.tsx'
import { VoduroSeekBar } from '#app/features/reader/chrome/seek-bar.tsx'
import { SelectionMenu } from '#app/features/reader/chrome/selection-menu.tsx'
import { toggleVoduroUi, useVoduroUi } from '#app/features/reader/chrome/ui-visibility.ts'
import { useBookmarkToggle } from '#app/features/reader/contents/bookmark-toggle.ts'
import { useGetBookHighlightsQuery } from '#app/features/reader/contents/endpoints.ts'
import { pageCurlActive } from '#app/features/reader/settings/offers.ts'
import { usePageLook, useReadingPreferences } from '#app/features/reader/settings/reading-preferences.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import { lookupDictionary } from '#app/platform/dictionary.ts'
import { EPUBView, type EPUBViewHandle } from '#app/platform/reader/epub-view.tsx'
import { voduroEndOfBookReached } from '#app/store/actions.ts'
import { useAppDispatch } from '#app/store/hooks.ts'
import { useIsFocused } from '#app/ui/layout/focus-hooks.ts'
import { LoadingView } from '#app/ui/settings/cards.tsx'
import type { TrueSheetHandle } from '#app/ui/sheets/true-sheet.tsx'
import { useHideTabBar } from '#app/ui/tabs/hidden-tab-bar.ts'
import type { TextFormat } from './book-context.ts'
import { useBookSearch } from './use-book-search.ts'
import { useOverlayKeys, usePageKeys } from './use-page-keys.ts'
import { useReaderAudio } from './use-reader-audio.ts'
import { useReaderFrame } from './use-reader-frame.ts'
import { useReaderPlace } from './use-reader-place.ts'
import { useReaderSession } from './use-reader-session.ts'
import { useSelection } from './use-selection.ts'

/** The reading surface of the media screen. Give each book its own, keyed by its uuid; its publication must be open. */
export function Epub({
  book,
  format,
  locator,
  visible = true,
  linkedAudioBookUuid,
}: {
  book: EntryBook
  format: TextFormat
  /** The place to show. */
  locator: Locator
  visible?: boolean
  /** The audiobook beside which this ebook is shown. */
  linkedAudioBookUuid?: string | null
}) {
  const dispatch = useAppDispatch()
  const bookUuid = book.uuid
  const view = useRef<EPUBViewHandle>(null)
  const focused = useIsFocused()
  const { height: windowHeight } = useWindowDimensions()
  const { loaded, ...reading } = useReadingPreferences(bookUuid)
  const { preferences, global } = reading
  const look = usePageLook(reading, book.serverUuid)
  const menusUp = useVoduroUi(preferences.showVoduroUi)
  const toggleMenus = () => void toggleVoduroUi(preferences.showVoduroUi)

  // Keeps background indexing from opening other books while this one is read
  useEffect(() => (visible ? retainPublication(bookUuid) : undefined), [bookUuid, visible])
  const place = useReaderPlace(book, format, locator)
  const search = useBookSearch(bookUuid, place)
  const audio = useReaderAudio({
    book,
    format,
    linkedAudioBookUuid,
    narrationMode: preferences.narrationMode,
    latestReported: place.latestReported,
  })
  const [barHeight, setBarHeight] = useState(0)
  const frame = useReaderFrame(preferences, audio.docked ? barHeight : null)
  const volumeKeys = usePageKeys(view, {
    visible,
    focused,
    menusUp,
    ownAudioPlaying: audio.ownAudioPlaying,
    isNarrating: audio.isNarrating,
  })

  const { data: highlights } = useGetBookHighlightsQuery({ bookUuid })
  const { narrated } = audio
  const placeOnPage = useMemo(
    () => (narrated ? () => narrated : place.placeOnPage),
    [narrated, place.placeOnPage],
  )
  const bookmarking = useBookmarkToggle(bookUuid, placeOnPage)
  const selection = useSelection(view, narrated ?? place.handed.locator, place.page.position)
  const footnoteSheet = useRef<TrueSheetHandle>(null)
  const [footnote, setFootnote] = useState<{ content: string; pictures: string[] } | null>(null)

  useReaderSession({
    bookUuid,
    keepAwake: global.voduro.keepScreenAwake && visible,
    storedMenus: preferences.showVoduroUi,
    hasReadLastPage: place.hasReadLastPage,
  })
  useOverlayKeys(visible && focused, {
    toggleMenus,
    closeSelection: selection.selected ? selection.clear : undefined,
  })
  useHideTabBar(focused)
  useVoduroStatusBarHidden(voduroWantsStatusBarHidden({ fullWidth: frame.fullWidth, visible, menusUp }))
  useOuterCover(book, { visible: visible && focused })

  const { selected } = selection
  const { foreground, background } = look.colorTheme
  if (!loaded)
    return (
      <View className="flex-1" style={{ backgroundColor: background }}>
        <LoadingView />
      </View>
    )

  const { ebookSeekBar, readaloudSeekBar, pageCurlEnabled } = global.voduro
  const showsSeekBar =
    menusUp && format === 'ebook' && !audio.miniPlayer && !audio.speakingBookUuid && ebookSeekBar !== 'off'
  const showsAudioBar = menusUp ? audio.miniPlayer || audio.speakingBookUuid : audio.docked
  // Results of a search or Deep View must be visible above their sheet, and below the button that returns
  const barRoom = Math.max(
    menuBarHeight(format, readaloudSeekBar),
    barHeight - frame.insets.bottom,
    search.sheet ? collapsedShare(windowHeight) * windowHeight : 0,
  )
  const wayBackRoom = menusUp && (search.sheet?.page === 'deepView' || search.wayBack) ? WAY_BACK_HEIGHT : 0
  const pageLabel = (menusUp || !preferences.zenMode) && !showsAudioBar && (
    <PageLabel page={place.page} showTitle={menusUp} color={foreground} frame={frame} />
  )
  return (
    <View className="flex-1" style={{ backgroundColor: background }}>
      <MenusButton menusUp={menusUp} onPress={toggleMenus} />
      <View className="flex-1" style={frame.padding}>
        <EPUBView
          ref={view}
          bookUuid={bookUuid}
          {...(audio.narrated ? { locator: audio.narrated, locatorIsEcho: false } : place.handed)}
          {...(selection.holdsPage && { locatorIsEcho: true })}
          {...look}
          {...search.marked}
          {...volumeKeys}
          isPlaying={audio.isNarrating && !audio.isBetweenSentences}
          highlights={highlights}
          bookmarks={bookmarking.bookmarks}
          onBookmarksShown={bookmarking.onBookmarksShown}
          pageCurlEnabled={pageCurlActive(pageCurlEnabled)}
          topMargin={frame.insets.top + wayBackRoom}
          bottomMargin={audio.docked ? 0 : frame.insets.bottom}
          bottomDocked={audio.docked}
          barHeight={barRoom}
          menusUp={menusUp}
          onLocatorChange={(report) => {
            selection.onPageTurned()
            place.onLocatorChange(report)
          }}
          {...selection.events}
          onShowFootnote={(note) => {
            setFootnote(note)
            footnoteSheet.current?.present()
          }}
          onMiddleTouch={toggleMenus}
          onDoubleTouch={audio.onDoubleTouch}
          onEndOfBookReached={() => dispatch(voduroEndOfBookReached({ bookUuid }))}
        />
      </View>
      {showsSeekBar ? (
        <VoduroSeekBar
          book={book}
          scope={ebookSeekBar}
          totalProgression={place.page.totalProgression}
          fallback={pageLabel}
        />
      ) : (
        pageLabel
      )}
      <ReaderAudioBars
        book={book}
        audio={audio}
        menusUp={menusUp}
        visible={visible}
        seekBar={readaloudSeekBar}
        closedScreen={frame.closedScreen}
        onDockedHeight={setBarHeight}
      />
      <ReaderHeader
        book={book}
        format={format}
        audioBookUuid={audio.audioBookUuid}
        placeOnPage={placeOnPage}
        isBookmarked={bookmarking.isBookmarked}
        onToggleBookmark={bookmarking.toggle}
        shown={menusUp && visible}
        sideRail={frame.sideRail}
        onSearch={search.open}
      />
      {menusUp && search.wayBack && (
        <WayBackButton spot={search.wayBack} top={frame.headerBottom + 8} onPress={search.goBack} />
      )}
      {search.sheet && <SearchSheet {...search.sheet} />}
      <FootnoteSheet ref={footnoteSheet} html={footnote?.content ?? null} pictures={footnote?.pictures} />
      {selected && (
        <SelectionMenu
          format={format}
          bookUuid={bookUuid}
          x={selected.x + frame.padding.paddingLeft}
          y={selected.y + frame.padding.paddingTop}
          selectionHeight={selected.height}
          topLimit={menusUp ? frame.headerBottom : frame.insets.top}
          locator={selected.locator}
          existingHighlight={selected.highlightUuid}
          onClose={selection.clear}
          onSearchText={search.open}
          onDictionary={lookupDictionary}
          onPlayFromHere={audio.playFromHere}
          onGenerateFromHere={audio.generateFromHere}
          speaks={audio.speaks}
        />
      )}
    </View>
  )
}
