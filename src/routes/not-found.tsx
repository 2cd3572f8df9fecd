import { usePathname, useRouter } from 'expo-router'
import { useEffect } from 'react'
import { View } from 'react-native'
import { logger } from '#app/core/logging/logger.ts'
import { claimDeadRouteRedirect, deadRouteError } from '#app/features/navigation/dead-routes.ts'
import { HOME_HREF } from '#app/features/navigation/landing-choice.ts'
import { PageMessage } from '#app/ui/messages/page-message.tsx'

/** Shown for an unknown address: redirects to the home screen, or offers a link to it. */
export function NotFoundScreen() {
  const path = usePathname()
  const router = useRouter()
  const press = () => router.replace(HOME_HREF)
  useEffect(() => {
    logger.error('[nav] dead route', deadRouteError(path))
    if (claimDeadRouteRedirect(Date.now())) router.replace(HOME_HREF)
  }, [path, router])
  return (
    // Delayed, because most redirects happen before it is visible
    <View className="flex-1 transition-opacity delay-300 duration-200 starting:opacity-0">
      <PageMessage
        title="That page isn't here"
        button={{ label: 'Go to Home', press, testID: 'not-found-home' }}
      />
    </View>
  )
}
