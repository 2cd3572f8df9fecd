/** What fingers, wheels and keys ask of the pages. The rules are plain functions; `listenToPage` ties them to a document. */
export type Step = 1 | -1

/** What has a use of its own for the keys that turn pages. A link has none: it only answers to Enter. */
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
    { deltaX, deltaY, deltaMode, timeStamp }: WheelEvent,
    direction: 'ltr' | 'rtl',
  ): Step | undefined => {
    const sideways = Math.abs(deltaX) > Math.abs(deltaY)
    const lines = deltaMode === 1 ? 30 : 1
    const amount = lines * (sideways ? deltaX * (direction === 'rtl' ? -1 : 1) : deltaY)
    const size = Math.abs(amount)
    const again = timeStamp - last > pauseBetweenPushes || size > strength * 1.6 + 20
    last = timeStamp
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

export type PageGestures = {
  direction: 'ltr' | 'rtl'
  /** False for flowing text that scrolls by itself. */
  turnsPages: () => boolean
  width: () => number
  turn: (step: Step) => void
  key: (step: Step) => void
  drag: (pages: number) => void
  letGo: (step: Step | undefined) => void
}

/** Keys that were pressed while nothing has the focus are meant for the book, as long as it's the one in front. */
export function listenToIdleKeys(root: HTMLElement, gestures: PageGestures, signal: AbortSignal): void {
  const isInFront = () => root.checkVisibility() && !root.closest('[inert], [aria-hidden=true]')
  const listen = (event: KeyboardEvent) => {
    if (event.target === document.body && isInFront()) answerKey(event, gestures)
  }
  document.addEventListener('keydown', listen, { signal })
}
function answerKey(event: KeyboardEvent, { direction, turnsPages, key }: PageGestures) {
  const step = keyStep(event, direction)
  if (!step || event.defaultPrevented || (event.target as Element).closest?.(interactive)) return
  if (!turnsPages() && /^Arrow(Up|Down)$/.test(event.key)) return
  event.preventDefault()
  key(step)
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

/** Listens on a chapter's document, or on what surrounds it. */
export function listenToPage(target: Document | HTMLElement, gestures: PageGestures): void {
  const { direction } = gestures
  const side = direction === 'rtl' ? -1 : 1
  const wheelStep = wheelSteps()
  const on = <K extends keyof HTMLElementEventMap>(
    type: K,
    listener: (event: HTMLElementEventMap[K]) => void,
    options?: AddEventListenerOptions,
  ) => target.addEventListener(type, listener as EventListener, options)

  on('keydown', (event) => {
    answerKey(event, gestures)
    if (target.nodeType === Node.DOCUMENT_NODE) passOn(event)
  })
  on(
    'wheel',
    (event) => {
      // with ctrl it changes the size of everything
      if (event.ctrlKey || !gestures.turnsPages()) return
      event.preventDefault()
      const step = wheelStep(event, direction)
      if (step) gestures.turn(step)
    },
    { passive: false },
  )

  let finger:
    | { x: number; y: number; at: number; speed: number; last: number; sideways?: boolean }
    | undefined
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
        event.touches.length > 1 || zoomed ? undefined : { x, y, at: event.timeStamp, speed: 0, last: x }
    },
    { passive: true },
  )
  on(
    'touchmove',
    (event) => {
      if (!finger || event.touches.length > 1 || selecting()) return void (finger = undefined)
      const { screenX: x, screenY: y } = event.changedTouches[0]!
      const [dx, dy] = [finger.x - x, finger.y - y]
      if (finger.sideways === undefined && Math.hypot(dx, dy) > 8)
        finger.sideways = Math.abs(dx) > Math.abs(dy)
      const elapsed = Math.max(1, event.timeStamp - finger.at)
      finger.speed = 0.6 * ((finger.last - x) / elapsed) + 0.4 * finger.speed
      finger.last = x
      finger.at = event.timeStamp
      if (finger.sideways && gestures.turnsPages()) gestures.drag((side * dx) / gestures.width())
    },
    { passive: true },
  )
  on('touchend', (event) => {
    const { sideways, x, speed, at } = finger ?? {}
    finger = undefined
    if (!sideways) return
    const pages = (side * (x! - event.changedTouches[0]!.screenX)) / gestures.width()
    const held = event.timeStamp - at! > 100
    const step = swipeStep(pages, held ? 0 : (side * speed! * 1000) / gestures.width())
    // a chapter that scrolls still ends somewhere: there a swipe leads on
    gestures.letGo(step)
  })
  on('touchcancel', () => {
    if (finger?.sideways) gestures.letGo(undefined)
    finger = undefined
  })
}
