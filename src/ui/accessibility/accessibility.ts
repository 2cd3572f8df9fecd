import type { AccessibilityProps } from 'react-native'

/**
 * Converts these two properties to aria properties. React Native for the browser understands only those, and phones
 * understand both.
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

/** Properties for a view that is visible but can't be pressed, focused or read by a screen reader. */
export const unreachable = (hidden: boolean): object => (hidden ? { 'aria-hidden': true, inert: true } : {})
