import { useEffect, useState, useSyncExternalStore } from 'react'
import { deferUntilSettled } from '#app/core/idle.ts'
import { type AirplayModule, loadAirplayModule } from '#app/platform/airplay.ts'
import { useHapticsSetting } from '#app/ui/controls/haptics.ts'
import { IconButton } from '#app/ui/controls/icon-button.tsx'
import { glassPress } from '#app/ui/theme/glass.tsx'
import { cn } from '#app/ui/theme/variants.ts'

/** Undefined until loading was tried; null where the platform has no AirPlay. */
let cached: AirplayModule | null | undefined

function loadAirplay(): AirplayModule | null {
  if (cached !== undefined) return cached
  try {
    cached = loadAirplayModule()
  } catch {
    cached = null
  }
  return cached
}

function AirPlayRouteButton({ api }: { api: AirplayModule }) {
  const { subscribe, isConnected, hasDestination, showRoutePicker } = api
  const { selectionAsync } = useHapticsSetting()
  const connected = useSyncExternalStore(subscribe, isConnected)
  if (!useSyncExternalStore(subscribe, hasDestination)) return null
  return (
    <IconButton
      icon="airplayaudio"
      iconSize={22}
      iconClassName={cn(connected && 'text-primary')}
      className={cn('rounded-full', glassPress)}
      accessibilityLabel={connected ? 'AirPlay connected' : 'AirPlay'}
      onPress={() => {
        void selectionAsync()
        showRoutePicker({ prioritizesVideoDevices: false })
      }}
    />
  )
}

/** Loads the platform's module only once its screen is in front and has settled. */
export function AirPlayButton({ onScreen = true }: { onScreen?: boolean }) {
  const [api, setApi] = useState(cached)
  useEffect(
    () => (onScreen && api === undefined ? deferUntilSettled(() => setApi(loadAirplay())) : undefined),
    [onScreen, api],
  )
  return api ? <AirPlayRouteButton api={api} /> : null
}
