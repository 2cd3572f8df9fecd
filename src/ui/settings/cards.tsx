import { ActivityIndicator, View } from 'react-native'
import { IS_ANDROID } from '#app/platform/system.ts'
import { Text } from '#app/ui/text/text.tsx'
import { useColorTheme } from '#app/ui/theme/color-theme.ts'
import { GLASS_PANEL_RADIUS, GlassCard, type GlassCardProps } from '#app/ui/theme/glass.tsx'
import { cn } from '#app/ui/theme/variants.ts'

const CARD_RADIUS = IS_ANDROID ? 20 : GLASS_PANEL_RADIUS

/** The rounded card that groups settings rows. */
export function SettingsCard({
  density = 'comfortable',
  className,
  ...props
}: GlassCardProps & { density?: 'comfortable' | 'compact' }) {
  return (
    <GlassCard
      {...props}
      className={cn('overflow-hidden', !IS_ANDROID && (density === 'compact' ? 'py-1' : 'py-2'), className)}
      style={{ borderRadius: CARD_RADIUS }}
    />
  )
}

/** Shown instead of a page while its data loads. */
export function LoadingView({ label }: { label?: string }) {
  const { foreground } = useColorTheme()
  return (
    <View className="bg-background absolute inset-0 z-1000 items-center justify-center px-6">
      <SettingsCard tone="raised" className="w-full max-w-80 items-center gap-3 px-6 py-6">
        <ActivityIndicator
          size="small"
          color={foreground}
          aria-hidden={!!label}
          accessibilityLabel="Loading"
        />
        {!!label && (
          <Text variant="muted" accessibilityLiveRegion="polite" className="text-center text-sm">
            {label}
          </Text>
        )}
      </SettingsCard>
    </View>
  )
}
