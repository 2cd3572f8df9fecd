import { router, Stack } from 'expo-router'
import { useEffect, useEffectEvent, useState } from 'react'
import { View } from 'react-native'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { showAlert } from '#app/platform/display/dialogs.ts'
import { useAppDispatch } from '#app/store/hooks.ts'
import { Button } from '#app/ui/controls/button.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { leave, Waiting } from './shared.tsx'
import { signInToPlex } from './sign-in.ts'

export function PlexAuthenticationScreen() {
  const dispatch = useAppDispatch()
  const [isPolling, setIsPolling] = useState(false)

  async function signIn(signal: AbortSignal): Promise<boolean> {
    try {
      return await signInToPlex(dispatch, { signal, onPolling: () => setIsPolling(true) })
    } catch (error) {
      if (signal.aborted) return false
      const buttons = [{ text: 'Cancel', style: 'cancel' }, { text: 'Retry' }] as const
      const answer = await showAlert('Authentication Failed', syncErrorMessage(error), buttons)
      setIsPolling(false)
      return answer === 'Retry' && signIn(signal)
    }
  }
  const run = useEffectEvent(async (signal: AbortSignal) => {
    const isSignedIn = await signIn(signal)
    if (signal.aborted) return
    // Replaced, so that Back on the next page doesn't lead to a spinner
    if (isSignedIn) router.replace('/plex/select-user')
    else leave()
  })
  useEffect(() => {
    const visit = new AbortController()
    void run(visit.signal)
    return () => visit.abort()
  }, [])

  return (
    <View className="bg-background flex-1 items-center justify-center p-6">
      <Stack.Screen options={{ headerBackVisible: false }} />
      <Waiting label={isPolling ? 'Waiting for authentication...' : 'Connecting to Plex...'} />
      <Button variant="outline" accessibilityLabel="Cancel Plex sign-in" onPress={leave}>
        <Text>Cancel</Text>
      </Button>
    </View>
  )
}
