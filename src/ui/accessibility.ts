import type { AccessibilityProps } from 'react-native'

/**
 * The browser's half of React Native reads these two records only under their aria names,
 * which the phones understand as well.
 */
export function ariaProps({ accessibilityState: state, accessibilityValue: value }: AccessibilityProps) {
  return {
    ...(state && {
      'aria-busy': state.busy,
      'aria-checked': state.checked,
      'aria-disabled': state.disabled,
      'aria-expanded': state.expanded,
      'aria-selected': state.selected,
    }),
    ...(value && {
      'aria-valuemin': value.min,
      'aria-valuemax': value.max,
      'aria-valuenow': value.now,
      'aria-valuetext': value.text,
    }),
  }
}

/** Spread into a view that is drawn but takes no presses, no focus and no screen reader. */
export const unreachable = (hidden: boolean): object => (hidden ? { 'aria-hidden': true, inert: true } : {})
