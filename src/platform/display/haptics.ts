import {
  ImpactFeedbackStyle,
  impactAsync,
  NotificationFeedbackType,
  notificationAsync,
  selectionAsync,
} from 'expo-haptics'

export type ImpactStyle = 'light' | 'medium' | 'heavy'
export type Haptic = { kind: 'none' } | { kind: 'selection' } | { kind: 'impact'; style: ImpactStyle }

const impacts = {
  light: ImpactFeedbackStyle.Light,
  medium: ImpactFeedbackStyle.Medium,
  heavy: ImpactFeedbackStyle.Heavy,
}

/** Does nothing on a device without vibration. */
export async function playHaptic(haptic: Haptic) {
  if (haptic.kind === 'selection') await selectionAsync()
  if (haptic.kind === 'impact') await impactAsync(impacts[haptic.style])
}
export const playSuccessHaptic = () => notificationAsync(NotificationFeedbackType.Success)
