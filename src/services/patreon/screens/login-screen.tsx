import { router, Stack } from 'expo-router'
import { useEffect, useRef, useState } from 'react'
import { ActivityIndicator, View } from 'react-native'
import { patreonSite } from '#app/core/build-flags.ts'
import { retryRefusedDownloads } from '#app/features/sources/source-sign-in.ts'
import { syncServerByProvider } from '#app/features/sources/sync-dispatch.ts'
import { showAlert } from '#app/platform/display/dialogs.ts'
import { webCookies } from '#app/platform/web/web-view.ts'
import { useLoginPatreonMutation } from '#app/services/patreon/endpoints.ts'
import { PATREON_CONFIG } from '#app/services/patreon/session.ts'
import { useAppDispatch } from '#app/store/hooks.ts'
import type { EndpointError } from '#app/store/local-api.ts'
import { Button } from '#app/ui/controls/button.tsx'
import { PasswordInput } from '#app/ui/controls/text-input.tsx'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { WebView } from '#app/ui/messages/web-view.tsx'
import { LoadingView } from '#app/ui/settings/cards.tsx'
import { SettingsScreen } from '#app/ui/settings/scaffold.tsx'
import { Text } from '#app/ui/text/text.tsx'

const SIGNED_IN_PAGE = /\/(home|me|posts)/
const COOKIE_RETRY_MS = 500

/** `signIn` rejects when the session is refused. */
type ModeProps = { signIn: (cookie: string) => Promise<void>; switchMode: () => void }

function WebSignIn({ signIn, switchMode }: ModeProps) {
  const [generation, setGeneration] = useState(0)
  const [hasLoaded, setHasLoaded] = useState(false)
  const captured = useRef(false)
  const retry = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(retry.current), [])

  /** Returns false when there is no session to sign in with. */
  async function capture(mayRetry: boolean): Promise<boolean> {
    try {
      const cookie = (await webCookies.read(patreonSite())).session_id
      // Checked after reading the cookie, because one page reports several navigations at once
      if (captured.current) return true
      clearTimeout(retry.current)
      if (cookie) {
        captured.current = true
        await signIn(cookie)
      } else if (mayRetry) retry.current = setTimeout(() => void capture(false), COOKIE_RETRY_MS)
      return !!cookie
    } catch {
      captured.current = false
      await showAlert('Login Failed', 'Could not validate your Patreon session. Please try again.')
      return true
    }
  }
  async function captureNow() {
    if (!(await capture(false)))
      await showAlert('Not Signed In Yet', 'Sign in to Patreon first, then try again.')
  }
  const stopLoading = () => setHasLoaded(true)

  return (
    <SettingsScreen>
      <View className="min-h-72">
        <WebView
          key={generation}
          url={PATREON_CONFIG.LOGIN_URL}
          userAgent={PATREON_CONFIG.USER_AGENT}
          onLoadEnd={stopLoading}
          onError={stopLoading}
          onClosed={stopLoading}
          onNavigation={({ url }) => {
            if (SIGNED_IN_PAGE.test(url)) void capture(true)
          }}
        />
        {!hasLoaded && (
          <View className="bg-background absolute inset-0">
            <LoadingView label="Loading Patreon..." />
          </View>
        )}
      </View>
      <ListSection>
        <ListRow
          title="Retry cookie extraction"
          icon="arrow.clockwise"
          chevron={false}
          onPress={() => void captureNow()}
        />
        <ListRow
          title="Reload page"
          icon="arrow.counterclockwise"
          chevron={false}
          onPress={() => setGeneration(generation + 1)}
        />
        <ListRow title="Enter cookie manually" icon="text.cursor" onPress={switchMode} />
      </ListSection>
    </SettingsScreen>
  )
}

function ManualSignIn({ signIn, switchMode, isBusy }: ModeProps & { isBusy: boolean }) {
  const [text, setText] = useState('')
  const canSubmit = !isBusy && text.trim() !== ''
  function submit() {
    if (canSubmit)
      signIn(text.trim()).catch(({ code, error }: EndpointError) =>
        showAlert(
          'Login Failed',
          code === 'unreachable'
            ? error
            : 'Patreon did not accept that session_id. Copy it again from a browser where you are signed in.',
        ),
      )
  }
  return (
    <SettingsScreen keyboardShouldPersistTaps="handled">
      <ListSection header="Manual Cookie Entry">
        <ListRow title="Switch to WebView login" icon="globe" onPress={switchMode} />
      </ListSection>
      <View className="gap-4 px-4">
        <Text variant="muted">
          {
            "If the WebView login doesn't work, you can manually extract your session_id cookie from a browser and paste it here. This is an advanced option."
          }
        </Text>
        <PasswordInput
          testID="patreon-manual-cookie"
          aria-label="session_id"
          placeholder="session_id"
          textContentType="none"
          autoComplete="off"
          returnKeyType="done"
          value={text}
          onChangeText={setText}
          onSubmitEditing={submit}
        />
        <Button testID="patreon-manual-submit" disabled={!canSubmit} onPress={submit}>
          <Text>{isBusy ? 'Signing in...' : 'Sign In'}</Text>
        </Button>
      </View>
    </SettingsScreen>
  )
}

const headerSpinner = () => <ActivityIndicator size="small" accessibilityLabel="Loading" />

export function PatreonLoginScreen() {
  const dispatch = useAppDispatch()
  const [isManual, setIsManual] = useState(false)
  const [login, { isLoading, isSuccess }] = useLoginPatreonMutation()
  useEffect(() => {
    if (isSuccess && router.canGoBack()) router.back()
  }, [isSuccess])
  const props: ModeProps = {
    async signIn(sessionCookie) {
      const { serverUuid } = await login({ sessionCookie }).unwrap()
      void syncServerByProvider(dispatch, 'patreon_manual', serverUuid)
      void retryRefusedDownloads(serverUuid, dispatch)
    },
    switchMode: () => setIsManual(!isManual),
  }
  return (
    <>
      <Stack.Screen options={{ headerRight: isLoading ? headerSpinner : undefined }} />
      {isManual ? <ManualSignIn {...props} isBusy={isLoading} /> : <WebSignIn {...props} />}
    </>
  )
}
