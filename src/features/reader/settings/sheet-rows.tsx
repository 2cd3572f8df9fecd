import type { ReactNode } from 'react'
import { View } from 'react-native'
import { Button } from '#app/ui/controls/button.tsx'
import { Icon } from '#app/ui/icons/icon.tsx'
import { SettingsCard } from '#app/ui/settings/cards.tsx'
import { SettingsRow } from '#app/ui/settings/rows.tsx'
import { SettingsDescription } from '#app/ui/settings/sections.tsx'
import { Text, type TextProps } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'

type Children = { children: ReactNode }

export const SheetCard = ({ children }: Children) => (
  <SettingsCard tone="inset" density="compact">
    {children}
  </SettingsCard>
)
export const SheetCardFootnote = ({ children }: Children) => (
  <SettingsDescription className="mt-2 px-4">{children}</SettingsDescription>
)
export const SheetActionGroup = ({ children }: Children) => <View className="mt-2">{children}</View>
export const SettingValueText = ({ children }: Children) => (
  <Text variant="muted" className="text-base">
    {children}
  </Text>
)

export const SettingsActionText = ({ activeTint, ...rest }: TextProps & { activeTint?: boolean }) => (
  <Text {...rest} className={cn('text-primary', activeTint && 'group-active:text-primary/80')} />
)

export const VoduroSyncRow = ({
  hint = "Get this book's position from iCloud",
  onPress,
}: {
  hint?: string
  onPress: () => void
}) => (
  <SettingsRow density="compact" className="py-0">
    <Button
      variant="ghost"
      size="flex"
      className="w-full gap-1.5"
      accessibilityLabel="Sync Progress Now"
      accessibilityHint={hint}
      onPress={onPress}
    >
      <Icon name="arrow.triangle.2.circlepath.icloud" size={18} className="text-primary" />
      <SettingsActionText>Sync</SettingsActionText>
    </Button>
  </SettingsRow>
)
