import { Redirect, useLocalSearchParams } from 'expo-router'
import { useEffect, useRef, useState } from 'react'
import { View } from 'react-native'
import { DEV_FEATURES_ENABLED } from '#app/core/build-flags.ts'
import { logger } from '#app/core/logging/logger.ts'
import { useAppDispatch } from '#app/store/hooks.ts'

/** The route with which test scripts control the QA build, by links such as "dididevidozur://launch?seed=all". */
export function LaunchRoute() {
  const query = useLocalSearchParams()
  const dispatch = useAppDispatch()
  const started = useRef(false)
  const [done, setDone] = useState(false)

  useEffect(() => {
    if (started.current) return
    started.current = true
    async function run() {
      if (!DEV_FEATURES_ENABLED) return logger.warn('[launch] automation link ignored outside dev and QA')
      const { runLaunchLink } = await import('#app/features/developer/launch-commands.ts')
      await runLaunchLink(query, dispatch)
    }
    void run().finally(() => setDone(true))
  }, [query, dispatch])

  return done ? <Redirect href="/" /> : <View className="bg-background flex-1" />
}
