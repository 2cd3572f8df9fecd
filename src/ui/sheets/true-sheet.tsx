import {
  useCallback,
  useEffect,
  useEffectEvent,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
  type ReactNode,
  type Ref,
  type RefObject,
} from 'react'
import { Modal, Pressable, useWindowDimensions, View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { useIsFocused } from '#app/ui/layout/focus-hooks.ts'
import { scrollerOf, scrollToShow } from '#app/ui/lists/scroller.ts'
import { TextClassContext } from '#app/ui/text/text.tsx'
import { useColorTheme } from '#app/ui/theme/color-theme.ts'
import { cn } from '#app/ui/theme/variants.ts'
import { Backdrop } from './backdrop.tsx'
import { useFocusReturn } from './focus-return.ts'
import { useEscapeBeforePage, usePageBehind } from './page-behind.ts'
import { sheetRest } from './snap-points.ts'
import { useVerticalDrag } from './vertical-drag.ts'

/** The same duration as the transitions below. */
const DURATION = 300
/** The gap above a sheet at full height. */
const TOP_GAP = 12

export type SheetHandle = {
  present: () => void
  /** Resolves once the sheet has closed. */
  dismiss: () => Promise<void>
}
export type TrueSheetHandle = SheetHandle & { resize: (index: number) => void }

export type TrueSheetProps = {
  ref?: Ref<TrueSheetHandle>
  /** The label for screen readers. */
  label?: string
  /** Fractions of the window's height in ascending order, or only "auto" for the height of the content. */
  detents: readonly number[] | readonly ['auto']
  initialDetentIndex?: number
  /** From this detent on, the page behind is dimmed. Below it, the page can be used. */
  dimmedDetentIndex?: number
  /** False doesn't dim the page; a tap on it still closes the sheet. */
  dimmed?: boolean
  grabber?: boolean
  /** The content scrolls inside the sheet. */
  scrollable?: boolean
  /** Shown above the scrolling content. */
  header?: ReactNode
  backgroundColor?: string
  onDidPresent?: () => void
  onDidDismiss?: () => void
  children?: ReactNode
}

/** Returns the sheet's colours in the current theme. */
export const useSheetSurfaceProps = () => ({ backgroundColor: useColorTheme().card })

/** Registers a component's sheet, so that a toolbar elsewhere can open it. */
export function useToolbarSheetHandle(
  controlRef: Ref<Pick<SheetHandle, 'present'>> | undefined,
  sheet: RefObject<SheetHandle | null>,
) {
  useImperativeHandle(controlRef, () => ({ present: () => sheet.current?.present() }), [sheet])
}

const CLOSED = null
/** The sheet is moving down. */
const CLOSING = -1

export function TrueSheet({ ref, initialDetentIndex = 0, onDidDismiss, ...rest }: TrueSheetProps) {
  const [index, setIndex] = useState<number | typeof CLOSED>(CLOSED)
  const waiting = useRef<(() => void)[]>([])
  const dismissed = useEffectEvent(() => onDidDismiss?.())

  const settle = useCallback(() => {
    for (const done of waiting.current.splice(0)) done()
  }, [])
  useEffect(() => {
    if (index !== CLOSING) return settle()
    // A timer and not the end of the animation, so that the page is never blocked for ever
    const timer = setTimeout(() => {
      setIndex(CLOSED)
      dismissed()
    }, DURATION)
    return () => clearTimeout(timer)
  }, [index, settle])
  useEffect(() => settle, [settle])

  const dismiss = useCallback(
    () =>
      new Promise<void>((done) => {
        waiting.current.push(done)
        setIndex((now) => {
          if (now === CLOSED) settle()
          return now === CLOSED ? now : CLOSING
        })
      }),
    [settle],
  )
  useImperativeHandle(
    ref,
    () => ({
      present: () => setIndex(initialDetentIndex),
      dismiss,
      resize: (next) => setIndex((now) => (now === CLOSED ? now : next)),
    }),
    [dismiss, initialDetentIndex],
  )
  if (index === CLOSED) return null
  return <OpenSheet {...rest} index={index} onIndex={setIndex} />
}

function OpenSheet({
  index,
  onIndex,
  label,
  detents,
  dimmedDetentIndex = 0,
  dimmed = true,
  grabber = false,
  scrollable = false,
  header,
  backgroundColor,
  onDidPresent,
  children,
}: Omit<TrueSheetProps, 'ref' | 'initialDetentIndex' | 'onDidDismiss'> & {
  index: number
  onIndex: (index: number) => void
}) {
  useFocusReturn()
  const window = useWindowDimensions()
  const insets = useSafeAreaInsets()
  const room = window.height - Math.max(insets.top, TOP_GAP)
  const [contentHeight, setContentHeight] = useState(0)
  const fits = detents[0] === 'auto'
  const heights = fits
    ? [contentHeight]
    : (detents as readonly number[]).map((part) => Math.min(part * window.height, room))
  const tallest = heights.at(-1)!
  const height = index === CLOSING ? 0 : heights[Math.min(index, heights.length - 1)]!

  const dialog = useRef<HTMLElement>(null)
  const panel = useRef<HTMLElement>(null)
  const [entered, setEntered] = useState(false)
  useLayoutEffect(() => {
    if (entered) return
    // Reading the height also makes the browser lay out the sheet below the window, without which it wouldn't slide in
    const { offsetHeight } = panel.current!
    if (tallest) setEntered(offsetHeight > 0)
    else setContentHeight(offsetHeight)
  }, [entered, tallest])
  useLayoutEffect(() => {
    // Without a label, it is named after its first heading
    if (!label) dialog.current!.ariaLabel = panel.current!.querySelector('h1, h2, h3')?.textContent ?? null
  }, [label])
  const presented = useEffectEvent(() => onDidPresent?.())
  useEffect(() => {
    const timer = setTimeout(() => presented(), DURATION)
    return () => clearTimeout(timer)
  }, [])

  /** The visible height while the user drags the sheet. */
  const [dragged, setDragged] = useState<number | null>(null)
  const shown = dragged ?? (entered ? height : 0)
  const dimmedFrom = heights[dimmedDetentIndex - 1] ?? 0
  const dimmedAt = heights[dimmedDetentIndex] ?? tallest
  const dim = Math.min(Math.max((shown - dimmedFrom) / Math.max(dimmedAt - dimmedFrom, 1), 0), 1)

  const under = (distance: number) => Math.min(Math.max(height - distance, 0), tallest)
  const handle = useRef<HTMLElement>(null)
  useVerticalDrag(handle, {
    onMove: (distance) => setDragged(under(distance)),
    onEnd: (distance, speed) => {
      setDragged(null)
      onIndex(sheetRest(under(distance), -speed, heights))
    },
  })
  const glides = entered && dragged === null

  const covered = !useIsFocused()
  usePageBehind(dialog, index < dimmedDetentIndex, covered)
  const close = () => onIndex(CLOSING)
  useEscapeBeforePage(close, !covered && index !== CLOSING && index < dimmedDetentIndex)
  const last = heights.length - 1
  const pressGrabber = () => {
    if (last > 0) onIndex(index === last ? 0 : index + 1)
    else close()
  }
  /** A control that the Tab key has reached in the part of a lowered sheet that is below the window. */
  const reached = useRef<Element>(undefined)
  const rises: object = {
    onFocus({ target }: { target: Element }) {
      if (index === CLOSING || index === last || !target.matches(':focus-visible')) return
      const topIn = (element: Element) =>
        element.getBoundingClientRect().top - panel.current!.getBoundingClientRect().top
      const scroller = scrollerOf(target)
      const needed =
        topIn(scroller && panel.current!.contains(scroller) ? scroller : target) + target.clientHeight
      if (needed <= height) return
      reached.current = target
      const tallEnough = heights.findIndex((one) => one >= needed)
      onIndex(tallEnough < 0 ? last : tallEnough)
    },
  }
  useLayoutEffect(() => {
    if (reached.current) scrollToShow(reached.current)
    reached.current = undefined
  })
  return (
    <Modal
      ref={dialog as never}
      visible
      transparent
      animationType="none"
      onRequestClose={covered ? undefined : close}
      aria-label={label || undefined}
    >
      <TextClassContext value="">
        <View pointerEvents="box-none" className="flex-1">
          <View
            pointerEvents="none"
            className={cn('absolute inset-0 bg-black/40', glides && 'transition-opacity duration-300')}
            style={{ opacity: dimmed ? dim : 0 }}
          />
          {index >= dimmedDetentIndex && <Backdrop onPress={close} />}
          <View
            {...rises}
            ref={panel as never}
            className={cn(
              'pointer-events-auto absolute bottom-0 w-full max-w-160 self-center overflow-hidden rounded-t-3xl shadow-[0_0_28px_rgb(0_0_0/0.18)]',
              glides && 'transition-transform duration-300 ease-out',
            )}
            style={[
              { backgroundColor, transform: [{ translateY: tallest - shown }] },
              fits ? { maxHeight: room } : { height: tallest },
            ]}
            onLayout={fits ? (event) => setContentHeight(event.nativeEvent.layout.height) : undefined}
          >
            {/* No taller than what shows, so that the last row can be scrolled to */}
            <View className="min-h-0 shrink" style={!fits && { height: Math.max(height, heights[0]!) }}>
              <View ref={handle as never} className="touch-none">
                {grabber && (
                  <Pressable
                    role="button"
                    accessibilityLabel={last > 0 ? 'Resize' : 'Close'}
                    onPress={pressGrabber}
                    className="group h-6 w-full items-center justify-center outline-none"
                    hitSlop={10}
                  >
                    <View className="bg-foreground/25 group-focus-visible:outline-link h-1.25 w-9 rounded-full outline-offset-2 group-focus-visible:outline-2" />
                  </Pressable>
                )}
                {header}
              </View>
              <View
                className={cn('min-h-0 shrink', scrollable && 'flex-1', fits && 'overflow-y-auto')}
                style={{ paddingBottom: insets.bottom }}
              >
                {children}
              </View>
            </View>
          </View>
        </View>
      </TextClassContext>
    </Modal>
  )
}
