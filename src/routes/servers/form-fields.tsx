import { type ComponentProps, type ComponentRef, type Ref, useRef } from 'react'
import { type TextInput, View } from 'react-native'
import type { LoginOptions, SsoProvider } from '#app/features/sources/source-sign-in.ts'
import { Button } from '#app/ui/controls/button.tsx'
import { Input, PasswordInput } from '#app/ui/controls/text-input.tsx'
import { Text } from '#app/ui/text/text.tsx'

export function Field({
  label,
  secret,
  ...input
}: ComponentProps<typeof Input> & { label: string; secret?: boolean }) {
  const Control = secret ? PasswordInput : Input
  return (
    <View className="gap-1.5">
      <Text aria-hidden className="text-sm font-medium">
        {label}
      </Text>
      <Control
        accessibilityLabel={label}
        autoCapitalize="none"
        autoCorrect={false}
        maxFontSizeMultiplier={2}
        {...input}
      />
    </View>
  )
}

export type TypedCredentials = { username: string; password: string }

export function CredentialFields({
  value,
  onChange,
  onSubmit,
  optional,
  editable,
  testID,
  usernameRef,
}: {
  value: TypedCredentials
  onChange: (value: TypedCredentials) => void
  onSubmit: () => void
  optional: boolean
  editable?: boolean
  testID: (field: keyof TypedCredentials) => string
  usernameRef?: Ref<ComponentRef<typeof TextInput>>
}) {
  const passwordField = useRef<ComponentRef<typeof TextInput>>(null)
  const suffix = optional ? ' (optional)' : ''
  return (
    <>
      <Field
        ref={usernameRef}
        label={`Username${suffix}`}
        placeholder="username"
        textContentType="username"
        autoComplete="username"
        returnKeyType="next"
        editable={editable}
        testID={testID('username')}
        value={value.username}
        onChangeText={(username) => onChange({ ...value, username })}
        onSubmitEditing={() => passwordField.current?.focus()}
        blurOnSubmit={false}
      />
      <Field
        secret
        ref={passwordField}
        label={`Password${suffix}`}
        placeholder="password"
        returnKeyType="done"
        editable={editable}
        testID={testID('password')}
        value={value.password}
        onChangeText={(password) => onChange({ ...value, password })}
        onSubmitEditing={onSubmit}
        // A wrong password is typed again here
        blurOnSubmit={false}
      />
    </>
  )
}

export const SsoButtons = ({
  options,
  disabled,
  testIDPrefix,
  onPress,
}: {
  options: LoginOptions | undefined
  disabled: boolean
  testIDPrefix: string
  onPress: (provider: SsoProvider) => void
}) =>
  options?.providers.map((provider) => (
    <Button
      key={provider.slug}
      variant="secondary"
      size="flex"
      disabled={disabled}
      testID={`${testIDPrefix}-sso-${provider.slug}`}
      onPress={() => onPress(provider)}
    >
      <Text>Sign in with {provider.name}</Text>
    </Button>
  ))
