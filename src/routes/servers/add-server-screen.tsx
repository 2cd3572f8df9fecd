import { Stack, useLocalSearchParams, useNavigation } from 'expo-router'
import { type ComponentRef, useRef, useState } from 'react'
import type { TextInput } from 'react-native'
import { normalizeSourceUrl, readSourceUrl } from '#app/database/servers/sources.ts'
import { useTabRouter } from '#app/features/navigation/tab-router.ts'
import { addServer, canAddServerOf, withLoginOfUrl } from '#app/features/sources/add-server.ts'
import { completeAddress } from '#app/features/sources/server-address.ts'
import { ServersPageLayout } from '#app/features/sources/servers-page-layout.tsx'
import type { LoginOptions, SsoProvider } from '#app/features/sources/source-sign-in.ts'
import { LoginButton } from '#app/services/storyteller/login-button.tsx'
import { useAppDispatch } from '#app/store/hooks.ts'
import { announce } from '#app/ui/accessibility/announce.ts'
import { Button } from '#app/ui/controls/button.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { GlassCard } from '#app/ui/theme/glass.tsx'
import { cn } from '#app/ui/theme/variants.ts'
import { CredentialFields, Field, SsoButtons } from './form-fields.tsx'
import { type AddableProvider, addLabel, PROVIDER_TEXTS, toAddableProvider } from './provider-texts.ts'
import { useLoginOptions } from './use-login-options.ts'

const EXAMPLE_URL = 'https://books.example.com'

const Hint = ({ children }: { children: string }) => (
  <Text variant="muted" className="text-sm">
    {children}
  </Text>
)

function ServerConnectCard({
  provider,
  initialUrl = '',
  name,
}: {
  provider: AddableProvider
  initialUrl?: string
  name?: string
}) {
  const dispatch = useAppDispatch()
  const { router, tab, tabReplace } = useTabRouter()
  const navigation = useNavigation()
  const [url, setUrl] = useState(initialUrl)
  const [typed, setTyped] = useState({ username: '', password: '' })
  const [isAdding, setAdding] = useState(false)
  const loginButton = useRef<ComponentRef<typeof LoginButton>>(null)
  const usernameField = useRef<ComponentRef<typeof TextInput>>(null)
  const baseUrl = normalizeSourceUrl(url)
  const given = withLoginOfUrl(typed, url)
  const { options, load: loadOptions } = useLoginOptions(provider, baseUrl, '[ServerScreen]')

  const { noun, description, credentials, examplePath = '' } = PROVIDER_TEXTS[provider]
  const disabled = !canAddServerOf(provider)
  const cannotAdd = disabled || isAdding || !baseUrl
  const takesPassword = options?.passwordLoginEnabled ?? true

  /** Completes the address, and moves a login that was typed into it to the fields for that. */
  async function complete(): Promise<string> {
    const address = await completeAddress(url)
    if (address !== baseUrl || readSourceUrl(url).login) setUrl(address)
    setTyped((now) => withLoginOfUrl(now, url))
    return address
  }
  async function askForOptions(): Promise<LoginOptions | undefined> {
    return loadOptions(await complete())
  }

  async function add(sso?: SsoProvider) {
    if (cannotAdd) return
    setAdding(true)
    const address = await complete()
    const offered = await loadOptions(address)
    // The buttons for single sign-on may have appeared just now, so the user must choose first
    const mustChoose = !sso && offered?.providers.length && !(offered.passwordLoginEnabled && given.password)
    const form = {
      ...given,
      username: given.username.trim(),
      provider,
      baseUrl: address,
      typedUrl: url,
      name,
      sso,
    }
    const uuid = mustChoose ? null : await addServer(form, dispatch)
    setAdding(false)
    if (uuid) announce('Connected')
    // The user may have gone elsewhere while a slow server was asked
    if (!uuid || !navigation.isFocused()) return
    // Its libraries are chosen on its own page
    if (provider === 'bookorbit_manual') tabReplace(`server-detail/${uuid}`)
    else router.dismissTo(`/${tab}/servers`)
  }

  function submitAddress() {
    if (loginButton.current) loginButton.current.press()
    else if (usernameField.current) usernameField.current.focus()
    else void add()
  }

  return (
    <GlassCard tone="raised" className={cn('mb-4 gap-4 p-5', disabled && 'opacity-50')}>
      <Text role="heading" variant="large">
        Connect {noun}
      </Text>
      <Hint>{description}</Hint>
      {disabled && <Hint>Audiobookshelf is temporarily disabled.</Hint>}
      <Field
        label="Server URL"
        placeholder={EXAMPLE_URL + examplePath}
        inputMode="url"
        textContentType="URL"
        returnKeyType="done"
        editable={!disabled}
        testID="server-url-input"
        value={url}
        onChangeText={setUrl}
        onSubmitEditing={submitAddress}
        onBlur={() => void askForOptions()}
      />
      {provider === 'storyteller_manual' ? (
        <>
          <LoginButton ref={loginButton} serverUrl={baseUrl} complete={complete} name={name} />
          <Hint>We open your browser to sign in securely.</Hint>
        </>
      ) : (
        <>
          <SsoButtons
            options={options}
            disabled={cannotAdd}
            testIDPrefix="server"
            onPress={(sso) => void add(sso)}
          />
          {takesPassword && !!options?.providers.length && (
            <Hint>Or sign in with a BookOrbit username and password.</Hint>
          )}
          {takesPassword && credentials && (
            <CredentialFields
              usernameRef={usernameField}
              value={typed}
              onChange={setTyped}
              onSubmit={() => void add()}
              optional={credentials === 'optional'}
              editable={!disabled}
              testID={(field) => `server-${field}-input`}
            />
          )}
          {takesPassword && (
            <Button
              size="flex"
              disabled={cannotAdd}
              testID="server-connect-submit"
              onPress={() => void add()}
            >
              <Text>{isAdding ? 'Adding...' : addLabel(provider)}</Text>
            </Button>
          )}
        </>
      )}
    </GlassCard>
  )
}

const ServerExamplesCard = () => (
  <GlassCard className="gap-2 p-5">
    <Text role="heading" className="font-semibold">
      Examples
    </Text>
    <Text className="text-sm">Use the full URL, including http:// or https://.</Text>
    <Hint>{EXAMPLE_URL}</Hint>
    <Hint>http://192.168.1.20:8001</Hint>
  </GlassCard>
)

export function ServerPage() {
  const params = useLocalSearchParams()
  const [providerName, url, name] = [params.provider, params.url, params.name].map(
    (value) => [value].flat()[0],
  )
  const provider = toAddableProvider(providerName)
  return (
    <ServersPageLayout>
      <Stack.Screen options={{ title: addLabel(provider) }} />
      <ServerConnectCard key={`${provider} ${url}`} provider={provider} initialUrl={url} name={name} />
      <ServerExamplesCard />
    </ServersPageLayout>
  )
}
