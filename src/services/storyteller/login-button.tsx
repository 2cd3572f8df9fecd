import { useNavigation } from 'expo-router'
import { type Ref, useImperativeHandle, useState } from 'react'
import { logger } from '#app/core/logging/logger.ts'
import { useTabRouter } from '#app/features/navigation/tab-router.ts'
import { useAppDispatch } from '#app/store/hooks.ts'
import { announce } from '#app/ui/accessibility/announce.ts'
import { Button } from '#app/ui/controls/button.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { signInToStoryteller } from './sign-in.ts'

/**
 * Returns a function that signs in and returns whether it succeeded. It then opens the servers page unless
 * `stayOnScreen` is set.
 */
export function useStorytellerSignIn({ stayOnScreen = false } = {}) {
  const dispatch = useAppDispatch()
  const { router, tab } = useTabRouter()
  const navigation = useNavigation()
  return async (serverUrl: string, serverUuid?: string, name?: string): Promise<boolean> => {
    const signedIn = await signInToStoryteller({ serverUrl, serverUuid, name }, dispatch)
    if (signedIn) announce('Connected')
    // The user may have left the page during the sign-in
    if (signedIn && !stayOnScreen && navigation.isFocused()) {
      logger.info(`LoginButton: Navigating to /${tab}/servers`)
      router.dismissTo(`/${tab}/servers`)
    }
    return signedIn
  }
}

export function LoginButton({
  serverUrl,
  serverUuid,
  name,
  onSignedIn,
  complete,
  ref,
}: {
  serverUrl: string
  /** Returns the address at which to sign in, which replaces `serverUrl`. */
  complete?: () => Promise<string>
  serverUuid?: string
  /** The name of a new server. */
  name?: string
  /** Called instead of opening the servers page. */
  onSignedIn?: () => void
  /** Lets Enter in an address field press the button. */
  ref?: Ref<{ press: () => void }>
}) {
  const signIn = useStorytellerSignIn({ stayOnScreen: Boolean(onSignedIn) })
  const [isWaiting, setWaiting] = useState(false)
  const cannotLogin = !serverUrl || isWaiting
  async function login() {
    if (cannotLogin) return
    setWaiting(true)
    const signedIn = await signIn((await complete?.()) ?? serverUrl, serverUuid, name)
    setWaiting(false)
    if (signedIn) onSignedIn?.()
  }
  useImperativeHandle(ref, () => ({ press: () => void login() }))
  return (
    <Button size="flex" disabled={cannotLogin} onPress={() => void login()}>
      <Text>{isWaiting ? 'Continue in the window that opened' : 'Login'}</Text>
    </Button>
  )
}
