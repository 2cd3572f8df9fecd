import { isEqual } from 'es-toolkit/predicate'
import {
  useEffect,
  useImperativeHandle,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  type ComponentRef,
  type Ref,
} from 'react'
import { View } from 'react-native'
import type { Locator } from '#app/lib/publication/locator.ts'
import { emitNativeEvent } from '#app/platform/bridge/native-events.ts'
import { showConfirmation } from '#app/platform/display/dialogs.ts'
import type { CustomFont } from './document/typefaces.ts'
import type { Box } from './input/page-events.ts'
import { paper, type ColorTheme } from './layout/page-styles.ts'
import type { ReaderSettings } from './layout/reader-settings.ts'
import type { Highlight, Marks } from './marks.ts'
import type { Note } from './notes.ts'
import type { PageReport, ReaderEvents } from './reader-events.ts'
import { holdReader, type HeldReader } from './reader-pool.ts'

export type EPUBViewHandle = {
  goForward: () => void
  goBackward: () => void
  clearSelection: () => void
}
export type EPUBViewProps = {
  ref?: Ref<EPUBViewHandle>
  /** The book must have been opened with `openPublication` before. */
  bookUuid: string
  /** The view goes to this position whenever the object changes. */
  locator?: Locator | null
  /** The locator only repeats what the view has reported, so the page doesn't change. */
  locatorIsEcho?: boolean
  /** The locator is the sentence that is being spoken: it is highlighted and kept visible. */
  isPlaying?: boolean
  readaloudColor?: string
  highlights?: Highlight[]
  bookmarks?: Locator[]
  searchResults?: Locator[] | null
  activeSearchResultIndex?: number | null
  fontScale?: number
  lineHeight?: number
  textAlign?: 'justify' | 'left'
  fontFamily?: string
  customFonts?: CustomFont[]
  colorTheme?: ColorTheme
  columnCount?: string
  readingProgression?: 'ltr' | 'rtl' | 'auto'
  topMargin?: number
  bottomMargin?: number
  bottomDocked?: boolean
  /** The height of the bars at the bottom that are shown with the menus. */
  barHeight?: number
  menusUp?: boolean
  pageCurlEnabled?: boolean
  /** Not used in a browser, which has no volume keys. */
  volumeKeyGesture?: boolean
  volumeKeyPaging?: boolean
  volumeKeyOwnAudioPlaying?: boolean
  /**
   * Set for a hidden view that opens the book in advance and reports nothing. The next view of the book then shows it
   * at once.
   */
  prewarm?: boolean
  onLocatorChange?: (report: PageReport) => void
  onSelection?: (selection: { cleared: true } | (Box & { locator: Locator })) => void
  onHighlightTap?: (tap: Box & { decoration: string }) => void
  onShowFootnote?: (note: Note) => void
  onMiddleTouch?: () => void
  onDoubleTouch?: ReaderEvents['doubleTouch']
  onEndOfBookReached?: () => void
  onBookmarksActivate?: () => void
  onBookmarksShown?: ReaderEvents['bookmarksShown']
  onVolumeKeyGesture?: (event: { otherAudioPlaying: boolean }) => void
}

const noLocators: Locator[] = []
const noHighlights: Highlight[] = []
const noFonts: CustomFont[] = []
/** The key codes that the app knows from keyboards and remote controls. */
const keyCodes = { forward: 93, backward: 92 }

async function openOutside(address: string) {
  const confirmed = await showConfirmation('Open this link?', address, 'Open')
  if (confirmed) window.open(address, '_blank', 'noopener,noreferrer')
}

/** The page of an opened book. */
export function EPUBView(props: EPUBViewProps) {
  const {
    ref,
    bookUuid,
    locator = null,
    locatorIsEcho = false,
    isPlaying = false,
    readaloudColor = 'yellow',
    highlights = noHighlights,
    bookmarks = noLocators,
    searchResults = null,
    activeSearchResultIndex = null,
    fontScale = 1.1,
    lineHeight = 1.4,
    textAlign = 'justify',
    fontFamily = 'Literata',
    customFonts = noFonts,
    colorTheme: { foreground, background } = paper,
    columnCount = 'auto',
    readingProgression = 'auto',
    topMargin = 0,
    bottomMargin = 0,
    bottomDocked = false,
    barHeight = 0,
    menusUp = false,
    prewarm = false,
  } = props
  const container = useRef<ComponentRef<typeof View>>(null)
  const held = useRef<HeldReader>(undefined)
  const wanted: ReaderSettings = {
    fontScale,
    lineHeight,
    textAlign,
    fontFamily,
    customFonts,
    colorTheme: { foreground, background },
    readaloudColor,
    columnCount: columnCount === '1' || columnCount === '2' ? columnCount : 'auto',
    readingProgression,
    topMargin,
    bottomMargin,
    bottomDocked,
    barHeight,
  }
  // The same object as long as nothing in it changes
  const [settings, setSettings] = useState(wanted)
  if (!isEqual(settings, wanted)) setSettings(wanted)
  const narrated = isPlaying ? locator : null
  const marks = useMemo<Marks>(
    () => ({ highlights, bookmarks, searchResults, activeSearchResultIndex, narrated }),
    [highlights, bookmarks, searchResults, activeSearchResultIndex, narrated],
  )
  const latest = useRef({ props, settings, marks, menusUp, locator })
  useLayoutEffect(() => {
    latest.current = { props, settings, marks, menusUp, locator }
  })

  useEffect(() => {
    const now = () => latest.current.props
    const events: ReaderEvents = {
      locatorChange: (place) => now().onLocatorChange?.(place),
      selection: (selection) => now().onSelection?.(selection),
      highlightTap: (tap) => now().onHighlightTap?.(tap),
      showFootnote: (note) => now().onShowFootnote?.(note),
      middleTouch: () => now().onMiddleTouch?.(),
      doubleTouch: (place) => now().onDoubleTouch?.(place),
      endOfBook: () => now().onEndOfBookReached?.(),
      bookmarksActivate: () => now().onBookmarksActivate?.(),
      bookmarksShown: (shown) => now().onBookmarksShown?.(shown),
      pageKey: (step) =>
        emitNativeEvent('storyteller:keydown', { keyCode: step > 0 ? keyCodes.forward : keyCodes.backward }),
      outsideLink: (address) => void openOutside(address),
    }
    const reader = holdReader(bookUuid, container.current as unknown as HTMLElement, {
      prewarm,
      events,
      state: () => latest.current,
    })
    held.current = reader
    return () => {
      held.current = undefined
      reader.release()
    }
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- a new direction opens the book again
  }, [bookUuid, readingProgression, prewarm])

  useEffect(() => held.current?.with((reader) => reader.setSettings(settings)), [settings])
  useEffect(() => held.current?.with((reader) => reader.setMarks(marks)), [marks])
  useEffect(() => held.current?.with((reader) => reader.setMenusUp(menusUp)), [menusUp])
  useEffect(() => {
    if (locator && !locatorIsEcho) held.current?.with((reader) => reader.show(locator))
  }, [locator, locatorIsEcho])

  useImperativeHandle(ref, () => ({
    goForward: () => held.current?.with((reader) => reader.turn(1)),
    goBackward: () => held.current?.with((reader) => reader.turn(-1)),
    clearSelection: () => held.current?.with((reader) => reader.clearSelection()),
  }))
  return <View ref={container} style={{ flex: 1, overflow: 'hidden', backgroundColor: background }} />
}
