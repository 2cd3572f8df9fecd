import { router, Stack } from 'expo-router'
import { useEffect, useRef } from 'react'
import { CancelButton } from '#app/ui/layout/cancel-button.tsx'
import { WebView } from '#app/ui/messages/web-view.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { readOidcCallback } from './oidc.ts'
import {
  BookOrbitSsoCancelled,
  type BookOrbitSsoRequest,
  getBookOrbitSsoRequest,
  useBookOrbitSsoRequest,
} from './sso.ts'

const cancelPending = () => getBookOrbitSsoRequest()?.finish(new BookOrbitSsoCancelled())

function ProviderPage({ authorizeUrl, redirectUri, finish }: BookOrbitSsoRequest) {
  function shouldLoad(address: string) {
    const callback = readOidcCallback(address, redirectUri)
    if (callback) finish(callback.kind === 'code' ? callback : new Error(callback.message))
    return !callback
  }
  return (
    <WebView
      url={authorizeUrl}
      shouldLoad={shouldLoad}
      onError={({ description }) => finish(new Error(`The sign-in page could not load: ${description}`))}
      onClosed={cancelPending}
    />
  )
}

/** Shows the identity provider's page for the current single sign-on, and closes when that has ended. */
export function BookOrbitSignInScreen() {
  const request = useBookOrbitSsoRequest()
  const hadRequest = useRef(false)
  useEffect(() => {
    if (!request && hadRequest.current && router.canGoBack()) router.back()
    hadRequest.current = request !== null
  }, [request])
  useEffect(() => cancelPending, [])
  return (
    <>
      <Stack.Screen
        options={{
          title: request ? `Sign in with ${request.providerName}` : 'Sign in',
          headerLeft: () => <CancelButton />,
        }}
      />
      {request ? (
        <ProviderPage {...request} />
      ) : (
        <Text variant="muted" className="p-8 text-center">
          This sign-in is no longer waiting.
        </Text>
      )}
    </>
  )
}
