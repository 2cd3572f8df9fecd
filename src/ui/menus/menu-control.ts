import { useEffect, useRef, type RefObject } from 'react'

/** What a screen reader says of the control that opens a menu. */
export type MenuControlProps = {
  accessible?: boolean
  accessibilityRole?: string
  accessibilityLabel?: string
  accessibilityHint?: string
  testID?: string
}

/**
 * Makes whatever stands inside an element open a menu: a button, a row that looks like one, or a card.
 * These know nothing of it, and their own press does not happen.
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
      // The focus comes back to what has it now, and some browsers don't give it to a pressed button
      control.focus({ preventScroll: true })
      // A key's click counts no presses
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
