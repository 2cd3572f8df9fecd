import { playHaptic, type Haptic, type ImpactStyle } from '#app/platform/display/haptics.ts'
import { sharedValue } from '#app/ui/hooks/shared-value.ts'

export const resolveSelectionHaptic = (reduced: boolean): Haptic =>
  reduced ? { kind: 'none' } : { kind: 'selection' }

export function resolveImpactHaptic(style: ImpactStyle, reduced: boolean): Haptic {
  if (!reduced) return { kind: 'impact', style }
  return style === 'light' ? { kind: 'none' } : { kind: 'selection' }
}

/**
 * The preference `haptics.reduced`. Set by the code that reads the preferences, because a list has hundreds of rows
 * that would each have to read it.
 */
export const hapticsReduced = sharedValue(false)

const play = {
  selectionAsync: () => playHaptic(resolveSelectionHaptic(hapticsReduced.read())),
  impactAsync: (style: ImpactStyle) => playHaptic(resolveImpactHaptic(style, hapticsReduced.read())),
}
export const useHapticsSetting = () => ({ ...play, shouldReduceHaptics: hapticsReduced.useValue() })
