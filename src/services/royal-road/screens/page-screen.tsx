import { router, Stack } from 'expo-router'
import { useEffect } from 'react'
import {
  cancelledLoad,
  getRoyalRoadCheck,
  useRoyalRoadCheck,
  webViewOf,
} from '#app/services/royal-road/page-loader.ts'
import { WebView } from '#app/ui/messages/web-view.tsx'
import { Text } from '#app/ui/text/text.tsx'

const cancelButton = () => [{ type: 'button' as const, label: 'Cancel', onPress: () => router.back() }]

/** Shows the site's check for the page load that waits on it, and closes when that load has ended. */
export function RoyalRoadPageScreen() {
  const check = useRoyalRoadCheck()
  useEffect(() => {
    if (!check && router.canGoBack()) router.back()
  }, [check])
  useEffect(() => () => getRoyalRoadCheck()?.onGiveUp(cancelledLoad()), [])
  return (
    <>
      <Stack.Screen options={{ unstable_headerLeftItems: cancelButton }} />
      <Text variant="muted" className="px-5 py-3 text-center">
        {"Royal Road wants to check that you're a person. Once you pass, the chapter opens in Lectern."}
      </Text>
      {check && <WebView {...webViewOf(check)} />}
    </>
  )
}
