import type { AccessibilityProps, ColorValue } from 'react-native'
import { IS_ANDROID } from '#app/platform/system.ts'
import { useImmediateValue } from './immediate-value.ts'
import { MaterialSwitch } from './material-switch.tsx'
import { StandardSwitch } from './standard-switch.tsx'

type Further = Pick<AccessibilityProps, 'accessibilityLabel' | 'accessibilityHint'> & {
  disabled?: boolean
  testID?: string
  /** Replaces the theme's colour of the "on" track; the Material look keeps its own. */
  trackColor?: { true?: ColorValue }
}
export type SwitchLookProps = Further & { value: boolean; onValueChange?: (next: boolean) => void }
const SwitchLook = IS_ANDROID ? MaterialSwitch : StandardSwitch

/** A switch that changes at once when tapped. */
export function Switch({
  checked,
  onCheckedChange,
  ...further
}: Further & { checked: boolean; onCheckedChange?: (next: boolean) => unknown }) {
  const [shown, set] = useImmediateValue(checked, onCheckedChange)
  return <SwitchLook value={shown} onValueChange={set} {...further} />
}

/** The same switch with the property names of the platform's own. */
export const AccentSwitch = ({
  value,
  onValueChange,
  ...further
}: Further & { value?: unknown; onValueChange?: (next: boolean) => unknown }) => (
  <Switch {...further} checked={value === true} onCheckedChange={onValueChange} />
)
