import { View } from 'react-native'
import { sharedValue } from '#app/ui/hooks/shared-value.ts'
import { MINI_PLAYER_RESERVED_HEIGHT } from '#app/ui/layout/layout-constants.ts'

const height = sharedValue<number | null>(null)

export function setMiniPlayerHeight(points: number | null): void {
  height.set(points && points > 0 ? Math.ceil(points) : null)
}
/** Null while no bar floats. */
export const useMiniPlayerHeight = height.useValue

/** Room at the end of scrolling content, so that the floating bar covers none of it. */
export const MiniPlayerSpacer = () => <View style={{ height: MINI_PLAYER_RESERVED_HEIGHT }} />
