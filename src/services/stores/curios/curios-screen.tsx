import { useEffect, useMemo, useState } from 'react'
import { View } from 'react-native'
import { curiosSite } from '#app/core/build-flags.ts'
import { webCookies } from '#app/platform/web/web-view.ts'
import { curiosOffered } from '#app/services/stores/curios-gate.ts'
import { Button } from '#app/ui/controls/button.tsx'
import { PageMessage } from '#app/ui/messages/page-message.tsx'
import { WebView, type WebViewRef } from '#app/ui/messages/web-view.tsx'
import { Text } from '#app/ui/text/text.tsx'
import {
  curiosLibraryUrl,
  curiosSignInUrl,
  isCuriosPage,
  isLibraryPage,
  isSignInNavigation,
} from './addresses.ts'
import { createCuriosBridge } from './bridge.ts'
import { createCuriosClient } from './client.ts'
import { CuriosLibrary } from './curios-library.tsx'

/** The web view holds the store's session. It is shown for signing in, and otherwise runs out of sight. */
function CuriosConnected() {
  const [view, setView] = useState<WebViewRef | null>(null)
  const [{ generation, isSigningIn }, setSession] = useState({ generation: 0, isSigningIn: false })
  const [page, setPage] = useState<'loading' | 'ready' | 'failed'>('loading')
  const bridge = useMemo(() => createCuriosBridge(async (script) => view?.run(script)), [view])
  useEffect(() => bridge.failAll, [bridge])
  const client = useMemo(
    () => (page === 'ready' ? createCuriosClient(bridge.fetchText) : null),
    [bridge, page],
  )

  function replaceView({ toSignIn = false } = {}) {
    setPage('loading')
    setSession({ generation: generation + 1, isSigningIn: toSignIn })
  }
  async function signOut() {
    await webCookies.clear(curiosSite())
    replaceView()
  }

  if (isSigningIn)
    return (
      <View className="bg-background flex-1">
        <View className="flex-row items-center justify-between px-4 py-2">
          <Text role="heading" className="font-semibold">
            Sign in to Curios
          </Text>
          <Button variant="ghost" onPress={() => replaceView()}>
            <Text>Cancel</Text>
          </Button>
        </View>
        <WebView
          url={curiosSignInUrl()}
          shouldLoad={isSignInNavigation}
          onNavigation={({ url }) => isLibraryPage(url) && replaceView()}
          onClosed={() => replaceView()}
        />
      </View>
    )
  return (
    <>
      <WebView
        key={generation}
        ref={setView}
        hidden
        url={curiosLibraryUrl()}
        shouldLoad={isCuriosPage}
        onLoadStart={() => setPage('loading')}
        onLoadEnd={(url) => setPage(isCuriosPage(url) ? 'ready' : 'failed')}
        onError={() => setPage('failed')}
        onClosed={() => setPage('failed')}
        onMessage={bridge.handleMessage}
      />
      <CuriosLibrary
        client={client}
        hasPageFailed={page === 'failed'}
        onRetry={() => replaceView()}
        onSignIn={() => replaceView({ toSignIn: true })}
        onSignOut={signOut}
      />
    </>
  )
}

export const CuriosScreen = () =>
  curiosOffered() ? <CuriosConnected /> : <PageMessage title="Curios is available in TestFlight builds." />
