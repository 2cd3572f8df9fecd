import type { Scroller } from '#app/platform/reader/layout/scroller.ts'

/* Turns or scrolls pages by fingers, wheels and keys. */

/** 1 for the next page, -1 for the previous one. */
export type Step = 1 | -1

/** Elements that use the page-turning keys themselves. Links don't: they only react to Enter. */
const interactive = 'button, input, select, textarea, video, audio, summary, [contenteditable], [role=button]'

/** Returns the step for a key, if any. */
function keyStep(
  { key, shiftKey, altKey, ctrlKey, metaKey }: KeyboardEvent,
  direction: 'ltr' | 'rtl',
): Step | undefined {
  if (altKey || ctrlKey || metaKey) return
  if (key === ' ') return shiftKey ? -1 : 1
  // With Shift, they select text
  if (shiftKey) return
  if (key === 'PageDown' || key === 'ArrowDown') return 1
  if (key === 'PageUp' || key === 'ArrowUp') return -1
  if (key === 'ArrowRight') return direction === 'rtl' ? -1 : 1
  if (key === 'ArrowLeft') return direction === 'rtl' ? 1 : -1
}

/** Returns the wide table or formula around the target, which scrolls by itself. */
const boxAround = (target: EventTarget | null) =>
  (target as Partial<Element> | null)?.closest?.('.lectern-scrolls') ?? null
/** Returns whether such a box around the target can still scroll in the given direction. */
function scrollsWithin(target: EventTarget | null, right: number, down: number): boolean {
  const isSideways = Math.abs(right) > Math.abs(down)
  const box = boxAround(target)
  if (!box) return false
  const { scrollLeft, scrollTop, scrollWidth, scrollHeight, clientWidth, clientHeight } = box
  const most = isSideways ? scrollWidth - clientWidth : scrollHeight - clientHeight
  // For right-to-left text, scrollLeft counts from 0 down
  const isBackwards = isSideways && getComputedStyle(box).direction === 'rtl'
  const at = isSideways ? scrollLeft + (isBackwards ? most : 0) : scrollTop
  return (isSideways ? right : down) > 0 ? at < most - 1 : at > 1
}
const arrows: Record<string, [right: number, down: number]> = {
  ArrowRight: [1, 0],
  ArrowLeft: [-1, 0],
  ArrowDown: [0, 1],
  ArrowUp: [0, -1],
}

const pauseBetweenPushes = 160
/**
 * Turns one page for each push of the wheel. A touchpad continues to send weaker and weaker events after the fingers
 * have left it. They belong to the same push until they get stronger again.
 */
export function wheelSteps() {
  let last = -Infinity
  let strength = 0
  let turned = false
  return (
    { deltaX, deltaY, deltaMode, timeStamp, view }: WheelEvent,
    direction: 'ltr' | 'rtl',
  ): Step | undefined => {
    // Each chapter's document counts from its own start
    const now = timeStamp + (view?.performance.timeOrigin ?? 0)
    const sideways = Math.abs(deltaX) > Math.abs(deltaY)
    const lines = deltaMode === 1 ? 30 : 1
    const amount = lines * (sideways ? deltaX * (direction === 'rtl' ? -1 : 1) : deltaY)
    const size = Math.abs(amount)
    const again = now - last > pauseBetweenPushes || size > strength * 1.6 + 20
    last = now
    strength = again ? size : Math.max(size, strength * 0.9)
    if (again) turned = false
    if (turned || size < 4) return
    turned = true
    return amount > 0 ? 1 : -1
  }
}

/**
 * Returns the step for a swipe when the finger is lifted, if it moved far or fast enough and didn't turn back at the
 * end.
 */
export function swipeStep(pages: number, pagesPerSecond: number): Step | undefined {
  const step = pages > 0 ? 1 : -1
  if (pagesPerSecond * step < -0.3) return
  if (Math.abs(pages) > 0.35 || pagesPerSecond * step > 0.6) return step
}

type Needs = {
  direction: 'ltr' | 'rtl'
  /** Null for text that is divided into pages. */
  scroller: () => Scroller | null
  /** Scrolls the text. Returns false at the end of the book. */
  scrollBy: (length: number) => boolean
  scrollSmoothlyBy: (length: number) => void
  /** Returns whether the view shows parts of two pages or chapters. */
  isBetweenPages: () => boolean
  width: () => number
  turn: (step: Step) => void
  key: (step: Step) => void
  drag: (pages: number) => void
  /** The finger that dragged a page was lifted: turns the page, or lets it go back. */
  release: (step: Step | undefined) => void
}

/** Sends keys that only the app uses to its page, because it gets no keys that are pressed in a chapter's frame. */
function forwardKey(event: KeyboardEvent) {
  const { key, shiftKey, altKey, ctrlKey, metaKey } = event
  const isTaken = event.defaultPrevented || (event.target as Element).closest?.(`a, area, ${interactive}`)
  if (key !== 'Escape' && (key !== 'Enter' || isTaken)) return
  const forwarded = { key, shiftKey, altKey, ctrlKey, metaKey, bubbles: true, cancelable: true }
  // Firefox would also press the button to which the app has moved the focus
  if (!document.body.dispatchEvent(new KeyboardEvent('keydown', forwarded))) event.preventDefault()
}

const linesPerKey = 3
/** How long text continues to scroll at the finger's speed after it was lifted, in milliseconds. */
const momentum = 250

type Finger = {
  x: number
  y: number
  /** The distance towards the end of the book, the time of the last movement, and its speed. */
  distance: number
  at: number
  speed: number
  /**
   * Decided once the finger has moved: it drags the page, scrolls the text, or only turns the page when it is lifted.
   */
  does?: 'drag' | 'scroll' | 'flick' | 'nothing'
  hasScrolled?: boolean
}

export function pageGestures(needs: Needs) {
  const { direction, scroller, scrollBy, scrollSmoothlyBy, isBetweenPages, width, turn, key, drag, release } =
    needs
  const side = direction === 'rtl' ? -1 : 1
  /** Returns whether the browser scrolls the text itself, as it does within a chapter. */
  const scrollsByItself = (text: Scroller, length: number, target: Document | HTMLElement) =>
    text.doc === target && !isBetweenPages() && text.remaining(length < 0 ? -1 : 1) > 0

  function answerKey(event: KeyboardEvent) {
    const step = keyStep(event, direction)
    const control = (event.target as Element).closest?.(interactive)
    // A button keeps the focus after a press, but uses only the space bar
    const usesKey = control && (event.key === ' ' || !control.matches('button, [role=button]'))
    if (!step || event.defaultPrevented || usesKey) return
    if (scrollsWithin(event.target, ...(arrows[event.key] ?? [0, 0]))) return
    event.preventDefault()
    const text = scroller()
    const movesLines = (text?.sideways ? /^Arrow(Left|Right)$/ : /^Arrow(Up|Down)$/).test(event.key)
    if (text && movesLines) scrollSmoothlyBy(step * linesPerKey * text.lineHeight())
    else key(step)
  }

  const wheelStep = wheelSteps()
  function answerWheel(event: WheelEvent, target: Document | HTMLElement) {
    // With Ctrl, it changes the zoom
    if (event.ctrlKey) return
    const { deltaX, deltaY } = event
    const step = wheelStep(event, direction)
    if (scrollsWithin(event.target, deltaX, deltaY)) return
    const text = scroller()
    if (text) {
      const isSideways = Math.abs(deltaX) > Math.abs(deltaY)
      const length = (isSideways ? deltaX * side : deltaY) * (event.deltaMode === 1 ? 30 : 1)
      if (isSideways && !text.sideways) return
      if (isSideways === text.sideways && scrollsByItself(text, length, target)) return
      event.preventDefault()
      if (scrollBy(length)) return
    }
    event.preventDefault()
    if (step) turn(step)
  }

  /** Returns what the movement means. `dx` and `dy` are positive towards the end of the book. */
  function meaningOf(dx: number, dy: number, target: Document | HTMLElement): Finger['does'] {
    const isSideways = Math.abs(dx) > Math.abs(dy)
    const text = scroller()
    if (!text) return isSideways ? 'drag' : 'nothing'
    if (isSideways !== text.sideways) return isSideways ? 'flick' : 'nothing'
    return scrollsByItself(text, isSideways ? dx : dy, target) ? 'nothing' : 'scroll'
  }
  function onRelease({ does, hasScrolled, distance, speed, at }: Finger, now: number) {
    const held = now - at > 100
    const text = scroller()
    if (hasScrolled && text) {
      const most = text.size() * 0.9
      if (!held) scrollSmoothlyBy(Math.max(-most, Math.min(most, speed * momentum)))
      return
    }
    const length = width()
    const step = swipeStep(distance / length, held ? 0 : (speed * 1000) / length)
    if (does === 'drag' || (does !== 'nothing' && step)) release(step)
  }

  /** Adds the event listeners to a chapter's document, or to the elements around it. */
  function listen(target: Document | HTMLElement): void {
    const on = <K extends keyof HTMLElementEventMap>(
      type: K,
      listener: (event: HTMLElementEventMap[K]) => void,
      options?: AddEventListenerOptions,
    ) => target.addEventListener(type, listener as EventListener, options)

    on('keydown', (event) => {
      answerKey(event)
      if (target.nodeType === Node.DOCUMENT_NODE) forwardKey(event)
    })
    on('wheel', (event) => answerWheel(event, target), { passive: false })

    let finger: Finger | undefined
    const forget = () => {
      if (finger?.does === 'drag') release(undefined)
      finger = undefined
    }
    const selecting = () => {
      const selection = 'getSelection' in target ? target.getSelection() : null
      return selection !== null && !selection.isCollapsed
    }
    on(
      'touchstart',
      (event) => {
        const { screenX: x, screenY: y } = event.changedTouches[0]!
        const zoomed = (window.visualViewport?.scale ?? 1) > 1.01
        if (event.touches.length > 1 || zoomed) forget()
        else finger = { x, y, distance: 0, at: event.timeStamp, speed: 0 }
        // Stops text that is still moving
        if (scroller()) scrollBy(0)
      },
      { passive: true },
    )
    on(
      'touchmove',
      (event) => {
        if (event.touches.length > 1 || selecting()) forget()
        if (!finger) return
        const { screenX, screenY } = event.changedTouches[0]!
        const [dx, dy] = [side * (finger.x - screenX), finger.y - screenY]
        if (Math.hypot(dx, dy) > 8)
          finger.does ??= scrollsWithin(event.target, side * dx, dy) ? 'nothing' : meaningOf(dx, dy, target)
        const before = finger.distance
        finger.distance = finger.does === 'scroll' && !scroller()?.sideways ? dy : dx
        const speed = (finger.distance - before) / Math.max(1, event.timeStamp - finger.at)
        finger.speed = 0.6 * speed + 0.4 * finger.speed
        finger.at = event.timeStamp
        if (finger.does === 'drag') drag(finger.distance / width())
        const text = scroller()
        if (text ? finger.does !== 'scroll' : boxAround(event.target) && finger.does !== 'drag') return
        // Otherwise the browser scrolls, and sends few events
        if (event.cancelable) event.preventDefault()
        if (text && scrollBy(finger.distance - before)) finger.hasScrolled = true
      },
      { passive: false },
    )
    on('touchend', (event) => {
      if (finger?.does) onRelease(finger, event.timeStamp)
      finger = undefined
    })
    on('touchcancel', forget)
  }

  return {
    listen,
    /** Handles a key, wherever it was pressed. */
    answerKey,
  }
}
