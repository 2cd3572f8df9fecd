import type { Scroller } from '#app/platform/reader/layout/scroller.ts'

/** What fingers, wheels and keys ask of the pages. The rules are plain functions; `pageGestures` ties them to documents. */
export type Step = 1 | -1

/** Elements that use the page-turning keys themselves. Links don't: they only answer to Enter. */
const interactive = 'button, input, select, textarea, video, audio, summary, [contenteditable], [role=button]'

/** The step that a key means, or none. */
export function keyStep(
  {
    key,
    shiftKey,
    altKey,
    ctrlKey,
    metaKey,
  }: Pick<KeyboardEvent, 'key' | 'shiftKey' | 'altKey' | 'ctrlKey' | 'metaKey'>,
  direction: 'ltr' | 'rtl',
): Step | undefined {
  if (altKey || ctrlKey || metaKey) return
  if (key === ' ') return shiftKey ? -1 : 1
  // with shift they select text
  if (shiftKey) return
  if (key === 'PageDown' || key === 'ArrowDown') return 1
  if (key === 'PageUp' || key === 'ArrowUp') return -1
  if (key === 'ArrowRight') return direction === 'rtl' ? -1 : 1
  if (key === 'ArrowLeft') return direction === 'rtl' ? 1 : -1
}

/** A wide table or formula, which scrolls by itself. */
const boxAround = (target: EventTarget | null) =>
  (target as Partial<Element> | null)?.closest?.('.lectern-scrolls') ?? null
/** Whether there is more to see in such a box that way, in pixels to the right and down. */
function scrollsWithin(target: EventTarget | null, right: number, down: number): boolean {
  const isSideways = Math.abs(right) > Math.abs(down)
  const box = boxAround(target)
  if (!box) return false
  const { scrollLeft, scrollTop, scrollWidth, scrollHeight, clientWidth, clientHeight } = box
  const most = isSideways ? scrollWidth - clientWidth : scrollHeight - clientHeight
  // what runs from right to left counts backwards from there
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
 * One page for each push of the wheel. A touchpad goes on sending after the fingers have left it, ever more weakly: that
 * is still the same push, until it grows again.
 */
export function wheelSteps() {
  let last = -Infinity
  let strength = 0
  let turned = false
  return (
    { deltaX, deltaY, deltaMode, timeStamp, view }: WheelEvent,
    direction: 'ltr' | 'rtl',
  ): Step | undefined => {
    // each chapter's document counts from its own start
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

/** Whether a finger that lets go means to turn: far enough, or quick enough, and never against its last movement. */
export function swipeStep(pages: number, pagesPerSecond: number): Step | undefined {
  const step = pages > 0 ? 1 : -1
  if (pagesPerSecond * step < -0.3) return
  if (Math.abs(pages) > 0.35 || pagesPerSecond * step > 0.6) return step
}

type Needs = {
  direction: 'ltr' | 'rtl'
  /** Of text that isn't cut into pages. */
  scroller: () => Scroller | null
  /** Moves such text; false where nothing is left of it. */
  moveText: (length: number) => boolean
  glideText: (length: number) => void
  /** What the view shows lies between two pages, or two chapters. */
  isBetween: () => boolean
  width: () => number
  turn: (step: Step) => void
  key: (step: Step) => void
  drag: (pages: number) => void
  letGo: (step: Step | undefined) => void
}

/** In a chapter's frame the app hears no keys: those that only it has a meaning for are pressed once more, for the app. */
function passOn(event: KeyboardEvent) {
  const { key, shiftKey, altKey, ctrlKey, metaKey } = event
  const isTaken = event.defaultPrevented || (event.target as Element).closest?.(`a, area, ${interactive}`)
  if (key !== 'Escape' && (key !== 'Enter' || isTaken)) return
  document.body.dispatchEvent(
    new KeyboardEvent('keydown', {
      key,
      shiftKey,
      altKey,
      ctrlKey,
      metaKey,
      bubbles: true,
      cancelable: true,
    }),
  )
}

const linesPerKey = 3
/** How long text goes on at the speed of the finger that has let go of it, in milliseconds. */
const momentum = 250

type Finger = {
  x: number
  y: number
  /** How far it has gone towards the end of the book, when that was, and how fast it went there. */
  way: number
  at: number
  speed: number
  /** What it does, once it has moved: takes pages along, or text, or only turns the page as it leaves. */
  does?: 'drag' | 'scroll' | 'flick' | 'nothing'
  /** There was text to take along. */
  hasMoved?: boolean
}

/** Ties fingers, wheels and keys to the pages. */
export function pageGestures(needs: Needs) {
  const { direction, scroller, moveText, glideText, isBetween, width, turn, key, drag, letGo } = needs
  const side = direction === 'rtl' ? -1 : 1
  /** The browser moves text by itself within a chapter, better than any program could. */
  const isBrowsers = (text: Scroller, length: number, target: Document | HTMLElement) =>
    text.doc === target && !isBetween() && text.room(length < 0 ? -1 : 1) > 0

  function answerKey(event: KeyboardEvent) {
    const step = keyStep(event, direction)
    if (!step || event.defaultPrevented || (event.target as Element).closest?.(interactive)) return
    if (scrollsWithin(event.target, ...(arrows[event.key] ?? [0, 0]))) return
    event.preventDefault()
    const text = scroller()
    const movesLines = (text?.sideways ? /^Arrow(Left|Right)$/ : /^Arrow(Up|Down)$/).test(event.key)
    if (text && movesLines) glideText(step * linesPerKey * text.line())
    else key(step)
  }

  const wheelStep = wheelSteps()
  function answerWheel(event: WheelEvent, target: Document | HTMLElement) {
    // with ctrl it changes the size of everything
    if (event.ctrlKey) return
    const { deltaX, deltaY } = event
    const step = wheelStep(event, direction)
    if (scrollsWithin(event.target, deltaX, deltaY)) return
    const text = scroller()
    if (text) {
      const isSideways = Math.abs(deltaX) > Math.abs(deltaY)
      const length = (isSideways ? deltaX * side : deltaY) * (event.deltaMode === 1 ? 30 : 1)
      if (isSideways && !text.sideways) return
      if (isSideways === text.sideways && isBrowsers(text, length, target)) return
      event.preventDefault()
      if (moveText(length)) return
    }
    event.preventDefault()
    if (step) turn(step)
  }

  /** `dx` and `dy` as a finger has gone towards the end of the book. */
  function meaningOf(dx: number, dy: number, target: Document | HTMLElement): Finger['does'] {
    const isSideways = Math.abs(dx) > Math.abs(dy)
    const text = scroller()
    if (!text) return isSideways ? 'drag' : 'nothing'
    if (isSideways !== text.sideways) return isSideways ? 'flick' : 'nothing'
    return isBrowsers(text, isSideways ? dx : dy, target) ? 'nothing' : 'scroll'
  }
  function letGoOf({ does, hasMoved, way, speed, at }: Finger, now: number) {
    const held = now - at > 100
    const text = scroller()
    if (hasMoved && text) {
      const most = text.size() * 0.9
      if (!held) glideText(Math.max(-most, Math.min(most, speed * momentum)))
      return
    }
    const length = width()
    const step = swipeStep(way / length, held ? 0 : (speed * 1000) / length)
    if (does === 'drag' || (does !== 'nothing' && step)) letGo(step)
  }

  /** Listens on a chapter's document, or on what surrounds it. */
  function listen(target: Document | HTMLElement): void {
    const on = <K extends keyof HTMLElementEventMap>(
      type: K,
      listener: (event: HTMLElementEventMap[K]) => void,
      options?: AddEventListenerOptions,
    ) => target.addEventListener(type, listener as EventListener, options)

    on('keydown', (event) => {
      answerKey(event)
      if (target.nodeType === Node.DOCUMENT_NODE) passOn(event)
    })
    on('wheel', (event) => answerWheel(event, target), { passive: false })

    let finger: Finger | undefined
    const forget = () => {
      if (finger?.does === 'drag') letGo(undefined)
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
        finger =
          event.touches.length > 1 || zoomed ? undefined : { x, y, way: 0, at: event.timeStamp, speed: 0 }
        // text on its way stops under a finger
        if (scroller()) moveText(0)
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
        const before = finger.way
        finger.way = finger.does === 'scroll' && !scroller()?.sideways ? dy : dx
        const speed = (finger.way - before) / Math.max(1, event.timeStamp - finger.at)
        finger.speed = 0.6 * speed + 0.4 * finger.speed
        finger.at = event.timeStamp
        if (finger.does === 'drag') drag(finger.way / width())
        const text = scroller()
        if (text ? finger.does !== 'scroll' : boxAround(event.target) && finger.does !== 'drag') return
        // else the browser takes the finger for its own, and tells of it only now and then
        if (event.cancelable) event.preventDefault()
        if (text && moveText(finger.way - before)) finger.hasMoved = true
      },
      { passive: false },
    )
    on('touchend', (event) => {
      if (finger?.does) letGoOf(finger, event.timeStamp)
      finger = undefined
    })
    on('touchcancel', forget)
  }

  return {
    listen,
    /** Keys that were pressed while nothing has the focus are meant for the book, as long as it's the one in front. */
    listenToIdleKeys(root: HTMLElement, signal: AbortSignal): void {
      const isInFront = () => root.checkVisibility() && !root.closest('[inert], [aria-hidden=true]')
      const answer = (event: KeyboardEvent) => {
        const target = event.target as Element
        if (root.contains(target) || target.closest('[role=dialog], [role=menu]') || !isInFront()) return
        // A toolbar button keeps the focus after a press, and has no use for arrows
        const step = keyStep(event, direction)
        if (step && event.key !== ' ' && !event.defaultPrevented && target.matches('button, [role=button]'))
          key(step)
        else answerKey(event)
      }
      document.addEventListener('keydown', answer, { signal })
    },
  }
}
