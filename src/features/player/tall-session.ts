import { createContext, use } from 'react'
import type { SharedValue } from 'react-native-reanimated'

/**
 * The split between the listen pane and the read pane. Whatever drags it writes `pos` (one screen height upward
 * adds 1) and calls `settle` once on release.
 */
export type TallSession = {
  /** 0 shows the listen pane, 1 the read pane. */
  pos: SharedValue<number>
  screenHeight: number
  enabled: boolean
  /** The velocity is in points a second, positive downward. */
  settle: (velocity: number, done?: () => void) => void
  goListen: () => void
  goRead: () => void
}

export const TallSessionContext = createContext<TallSession | null>(null)

/** Null outside a media screen with two panes. */
export const useTallSession = (): TallSession | null => use(TallSessionContext)
