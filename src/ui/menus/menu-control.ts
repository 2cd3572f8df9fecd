import { useEffect, useRef, type RefObject } from 'react'

/** The accessibility properties of the control that opens a menu. */
export type MenuControlProps = {
  accessibilityLabel?: string
  accessibilityHint?: string
  testID?: string
}

/**
 * Makes a press on the element's content, such as a button, a row or a card, open a menu. The content's own press
 * handler isn't called.
 */
export function useMenuControl(
  isOpen: boolean,
  open: (place: DOMRect, byKey: boolean) => void,
  disabled: boolean,
  { accessibilityLabel, accessibilityHint, testID }: MenuControlProps = {},
) {
  const frame = useRef<HTMLElement>(null)
  useEffect(() => {
    const outer = frame.current!
    const control = outer.querySelector<HTMLElement>('button, a[href], [tabindex="0"]') ?? outer
    if (control === outer) {
      control.tabIndex = disabled ? -1 : 0
      control.role = 'button'
    }
    control.ariaHasPopup = 'menu'
    control.ariaExpanded = String(isOpen)
    if (disabled) control.ariaDisabled = 'true'
    else control.removeAttribute('aria-disabled')
    if (accessibilityLabel) control.ariaLabel = accessibilityLabel
    if (accessibilityHint) control.ariaDescription = accessibilityHint
    if (testID) control.dataset.testid = testID

    const press = (event: Event) => {
      event.preventDefault()
      event.stopPropagation()
      if (disabled) return
      // The focus returns to the element that has it now, and some browsers don't focus a pressed button
      control.focus({ preventScroll: true })
      // The click of a key has no `detail`
      open(outer.getBoundingClientRect(), !(event as MouseEvent).detail)
    }
    const pressByKey = (event: KeyboardEvent) => {
      if (event.target === outer && (event.key === 'Enter' || event.key === ' ')) press(event)
    }
    outer.addEventListener('click', press, true)
    outer.addEventListener('keydown', pressByKey)
    return () => {
      outer.removeEventListener('click', press, true)
      outer.removeEventListener('keydown', pressByKey)
    }
  })
  return frame as RefObject<never>
}
