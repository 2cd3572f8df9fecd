import { useEffect, useState, useSyncExternalStore } from 'react'
import { Dimensions, useWindowDimensions } from 'react-native'
import { logger } from '#app/core/logging/logger.ts'
import { onAppState } from '#app/platform/app-state.ts'
import {
  displayModule,
  type DisplayFeatures,
  type DisplayModule,
  type DisplayRegion,
} from '#app/platform/display/display.ts'
import { sharedValue } from '#app/ui/hooks/shared-value.ts'

export const EMPTY_DISPLAY_FEATURES: DisplayFeatures = { hinge: null, regions: [], verticalBarEdge: 'none' }
/** The dual-screen iPhone. */
export const IS_IPHONE_DUO = displayModule?.modelIdentifier === 'iPhone19,4'
const DUO_CAMERA_TEXT_GAP = 8

/** Returns how far the reader's text must move down so that the camera doesn't cover it. */
export function duoCameraClearance(page: {
  fullWidth: boolean
  closedScreen: boolean
  regions: readonly DisplayRegion[]
  textTop: number
}) {
  if (!page.fullWidth || !page.closedScreen) return 0
  const camera = page.regions.find(
    ({ kind, isActive, frame }) => kind === 'occlusion' && isActive && frame.y < page.textTop,
  )
  if (!camera) return 0
  return Math.max(0, camera.frame.y + camera.frame.height + DUO_CAMERA_TEXT_GAP - page.textTop)
}

/** For a window that covers only a part of the display, returns the layout for a single screen. */
export function singleScreenView(
  features: DisplayFeatures,
  { windowWidth, screenWidth }: { windowWidth: number; screenWidth: number },
): DisplayFeatures {
  const { hinge } = features
  if (!hinge || hinge.status === 'closed' || screenWidth <= 0 || windowWidth >= screenWidth - 1)
    return features
  return { ...features, hinge: { ...hinge, status: 'closed' } }
}

/** Keeps the display's properties up to date from the first subscription on. */
export function followDisplay(display: DisplayModule | undefined) {
  const features = sharedValue(EMPTY_DISPLAY_FEATURES)
  const take = (reported: DisplayFeatures) => {
    if (JSON.stringify(reported) !== JSON.stringify(features.read())) features.set(reported)
  }
  const ask = () => void display?.getSnapshot().then(take, () => {})
  let follows = false
  const subscribe = (listener: () => void) => {
    if (display && !follows) {
      follows = true
      display.onChange(take)
      Dimensions.addEventListener('change', ask)
      onAppState((state) => {
        if (state === 'active') ask()
      })
      ask()
    }
    return features.subscribe(listener)
  }
  return { read: features.read, subscribe }
}

const display = followDisplay(displayModule)
let lastNoted: boolean | undefined

export function useDisplayFeatures() {
  const features = useSyncExternalStore(display.subscribe, display.read)
  const windowWidth = useWindowDimensions().width
  const [screenWidth] = useState(() => Dimensions.get('screen').width)
  const seen = singleScreenView(features, { windowWidth, screenWidth })
  const isPart = seen !== features
  const hasHinge = !!seen.hinge
  useEffect(() => {
    if (!hasHinge || isPart === lastNoted) return
    lastNoted = isPart
    if (!IS_IPHONE_DUO) return
    const state = isPart ? 'part of the screen: single-screen layout' : 'whole screen'
    logger.info(`[display] ${state} (window ${Math.round(windowWidth)} of ${Math.round(screenWidth)} pt)`)
  }, [hasHinge, isPart, windowWidth, screenWidth])
  return seen
}
