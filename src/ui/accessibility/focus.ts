import { FRAME_KNOWN_MS } from '#app/platform/system.ts'
import { scrollRowToShow } from '#app/ui/lists/scroller.ts'
import { dialogInFront } from '#app/ui/sheets/dialog-in-front.ts'

const CONTROLS = 'a[href], button:enabled, input:enabled, textarea:enabled, [tabindex="0"]'
const UNREACHABLE = '[inert], [aria-hidden=true]'

/** For each element that had the focus: the elements around it, from the innermost, and where it stood in each. */
const surroundings = new WeakMap<Element, { parent: Element; index: number }[]>()

function noteSurroundings(element: Element) {
  const around = []
  for (let at = element; at.parentElement; at = at.parentElement)
    around.push({
      parent: at.parentElement,
      index: Array.prototype.indexOf.call(at.parentElement.children, at),
    })
  surroundings.set(element, around)
}

function canFocus(element: Element) {
  if (!element.isConnected || element.matches(':disabled') || element.closest(UNREACHABLE)) return false
  const front = dialogInFront()
  return (!front || front.contains(element)) && element.checkVisibility({ visibilityProperty: true })
}

const firstControlIn = (element: Element) =>
  [element, ...element.querySelectorAll(CONTROLS)].find((one) => one.matches(CONTROLS) && canFocus(one))

/** The text of an open book. The frames of fixed pages are hidden in an element, which passes the focus on to them. */
const TEXT = 'iframe, [data-holds-frames]'
/** Where a new page is read from: its title, or the text of an open book. */
function startOfPage() {
  const page = dialogInFront() ?? document
  return [...page.querySelectorAll('h1'), ...page.querySelectorAll(TEXT)].find(canFocus)
}

/** What holds controls of one kind. When one of them is deleted, the focus goes on to the next. */
const ROWS = '[role=list], [role=group], [role=toolbar], [role=tablist], [role=radiogroup], [aria-modal]'

/**
 * Returns the control that is next to where `lost` was, before it was deleted or disabled: of a deleted row, the one in
 * the next row.
 */
function controlNear(lost: Element) {
  const start = startOfPage()
  for (const { parent, index } of surroundings.get(lost) ?? []) {
    if (start && parent.contains(start)) return undefined
    // Beside a page that is replaced, there are only its bars
    if (!lost.isConnected && parent.isConnected && !parent.closest(ROWS)) return undefined
    if (!canFocus(parent)) continue
    const children = [...parent.children]
    for (const child of [...children.slice(index), ...children.slice(0, index).toReversed()]) {
      const control = firstControlIn(child)
      if (control) return control
    }
  }
  return undefined
}

/** Where the focus belongs while nothing has it: back to an element, or to the start of a new page. */
let wanted: { from?: Element } | undefined

/** Returns whether something on the page has the focus, and can keep it. */
function isFocusHeld() {
  const holder = document.activeElement
  return holder !== null && holder !== document.body && !holder.matches(':disabled, [inert] *')
}

function settle(waited = false) {
  if (isFocusHeld()) wanted = undefined
  if (!wanted) return
  const { from } = wanted
  const isLost = from && (!from.isConnected || from.matches(':disabled'))
  const near = from && (canFocus(from) ? from : isLost ? controlNear(from) : undefined)
  const target = (near ?? startOfPage()) as HTMLElement | undefined
  // A title can come with the page's data: this is tried again whenever the page changes
  if (!target) return
  if (target.matches(TEXT) && !waited) return void setTimeout(settle, FRAME_KNOWN_MS, true)
  wanted = undefined
  if (target.localName === 'h1') target.tabIndex = -1
  target.focus({ preventScroll: target === from || !near })
}

/**
 * Moves the focus back to the element or, if that is gone, to what is next to its place. Without an element, moves it
 * to the start of the page. Does nothing if something else has the focus.
 */
export function returnFocus(from?: Element) {
  wanted = { from }
  // Delayed, because a closing dialog keeps the focus until it is removed
  setTimeout(settle)
}

/** Returns what has taken the place of a deleted element. */
function replacementOf(lost: Element) {
  const place = surroundings.get(lost)?.[0]
  return place?.parent.isConnected ? place.parent.children[place.index] : undefined
}
const gaveWayToSpinner = (lost: Element) =>
  !lost.isConnected && replacementOf(lost)?.matches('[role=progressbar]') === true

/**
 * Returns whether the element was in a dialog, sheet or menu that is just closing, and will return the focus by itself:
 * until then, its empty container stays in the page's body.
 */
const isInClosingLayer = (lost: Element) =>
  surroundings
    .get(lost)
    ?.some(({ parent }) => parent.parentElement === document.body && !parent.hasChildNodes())

/** A control that is busy for longer than this, in ms, gives the focus to its neighbour. */
const BUSY_MS = 500

/**
 * Keeps the focus from being on nothing, where a keyboard would begin at the top of the page and a screen reader would
 * be silent. It moves on when the focused control is deleted, hidden or disabled. A control that was disabled while it
 * worked, or gave its place to a spinner, gets the focus back. After a click on nothing, the focus stays there.
 */
export function keepFocus(): () => void {
  let last: Element | undefined
  /** A control that became busy while it had the focus, and the neighbour that has the focus instead. */
  let busy: { control: Element; isReplaced: boolean; neighbour?: Element | null } | undefined

  function giveToNeighbour() {
    if (!busy || isFocusHeld()) return
    const waiting = busy
    wanted = { from: waiting.control }
    settle()
    // The neighbour's focus event has just ended the wait for this control
    busy = { ...waiting, neighbour: document.activeElement }
  }
  function follow() {
    const held = isFocusHeld()
    // There is no event when a frame gets the focus
    if (document.activeElement?.matches(TEXT)) last = document.activeElement
    const control = busy?.isReplaced ? replacementOf(busy.control) : busy?.control
    if (
      control?.matches(CONTROLS) &&
      canFocus(control) &&
      (!held || document.activeElement === busy?.neighbour)
    ) {
      busy = undefined
      ;(control as HTMLElement).focus({ preventScroll: true })
    } else if (held) return
    else if (wanted) setTimeout(settle)
    else if (last && (last.matches(':disabled') || gaveWayToSpinner(last))) {
      if (!busy) setTimeout(giveToNeighbour, BUSY_MS)
      busy ??= { control: last, isReplaced: !last.isConnected }
    } else if (last && !canFocus(last) && !isInClosingLayer(last)) returnFocus(last)
  }
  function onFocusIn({ target }: FocusEvent) {
    last = target as Element
    noteSurroundings(last)
    if (last.matches(':focus-visible')) scrollRowToShow(last)
    if (last !== busy?.neighbour && !last.closest('[aria-modal]')) busy = undefined
    follow()
  }
  /** React Native takes the focus from a text field after Enter, which on a touch screen hides the keyboard. */
  function onFocusOut({ target }: FocusEvent) {
    const field = target as HTMLElement
    if (!field.matches('input') || !matchMedia('(hover: hover)').matches) return
    setTimeout(() => {
      if (last === field && !isFocusHeld() && canFocus(field)) field.focus({ preventScroll: true })
    })
  }
  const onPointerDown = () => void (last = wanted = undefined)

  const changes = new MutationObserver(follow)
  changes.observe(document.body, {
    subtree: true,
    childList: true,
    attributeFilter: ['disabled', 'inert', 'aria-hidden'],
  })
  document.addEventListener('focusin', onFocusIn)
  document.addEventListener('focusout', onFocusOut)
  window.addEventListener('pointerdown', onPointerDown, true)
  return () => {
    changes.disconnect()
    document.removeEventListener('focusin', onFocusIn)
    document.removeEventListener('focusout', onFocusOut)
    window.removeEventListener('pointerdown', onPointerDown, true)
  }
}
