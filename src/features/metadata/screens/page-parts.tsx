import type { ReactNode } from 'react'
import { ActivityIndicator, Pressable, View } from 'react-native'
import { SettingsScreen } from '#app/ui/settings/scaffold.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'

export const HeaderButton = ({
  label,
  onPress,
  prominent = false,
  disabled = false,
}: {
  label: string
  onPress: () => unknown
  prominent?: boolean
  disabled?: boolean
}) => (
  <Pressable
    role="button"
    disabled={disabled}
    onPress={() => void onPress()}
    className="min-h-11 justify-center px-3 active:opacity-60"
  >
    <Text className={cn(prominent && 'font-semibold', disabled ? 'text-muted-foreground' : 'text-primary')}>
      {label}
    </Text>
  </Pressable>
)

export const FormPage = ({ children }: { children: ReactNode }) => (
  <SettingsScreen includeBottomSpacer={false} keyboardShouldPersistTaps="handled">
    {children}
  </SettingsScreen>
)

/** A spinner, or the message in its place. */
export const Waiting = ({ message }: { message?: string }) => (
  <View className="bg-background flex-1 items-center justify-center p-8">
    {message ? (
      <Text role="alert" className="text-center">
        {message}
      </Text>
    ) : (
      <ActivityIndicator accessibilityLabel="Loading" />
    )}
  </View>
)
