import { skipToken } from '@reduxjs/toolkit/query'
import { useMemo } from 'react'
import { Pressable, View } from 'react-native'
import Animated from 'react-native-reanimated'
import { PROVIDER_FACTS } from '#app/database/servers/provider-facts.ts'
import {
  badgeFill,
  badgeForeground,
  NEUTRAL_SERVER_COLOR,
  serverColorHex,
} from '#app/database/servers/server-colors.ts'
import type { Server } from '#app/database/servers/servers.ts'
import type { ServerHealthSummary, ServerStatus } from '#app/features/sources/health/health-rules.ts'
import { countOf } from '#app/lib/text/format.ts'
import { LoginButton } from '#app/services/storyteller/login-button.tsx'
import { useListBooksQuery } from '#app/services/storyteller/server-api.ts'
import { Button } from '#app/ui/controls/button.tsx'
import { useHapticsSetting } from '#app/ui/controls/haptics.ts'
import { Icon } from '#app/ui/icons/icon.tsx'
import { RowChevron } from '#app/ui/icons/platform-icons.tsx'
import { useForegroundPollInterval } from '#app/ui/layout/focus-hooks.ts'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'
import { buildServerProcessingSummary, STATUS_LOOKS } from './status-texts.ts'

const BOOK_LIST_POLL_MS = 30_000
const PULSE = {
  animationName: { from: { opacity: 1 }, to: { opacity: 0.3 } },
  animationDuration: 600,
  animationDirection: 'alternate',
  animationIterationCount: 'infinite',
  animationTimingFunction: 'ease-in-out',
} as const

/**
 * Returns a Storyteller server's list, read again periodically while the screen is in front. Each answer also updates
 * the library.
 */
export function usePolledServerBooks(serverUuid: string | undefined) {
  const pollingInterval = useForegroundPollInterval(BOOK_LIST_POLL_MS)
  return useListBooksQuery(serverUuid ? { serverUuid } : skipToken, { pollingInterval }).currentData
}

export function useServerProcessingSummary(serverUuid: string | undefined): string | undefined {
  const books = usePolledServerBooks(serverUuid)
  return useMemo(() => buildServerProcessingSummary(books), [books])
}

export const Pill = ({ label, color }: { label: string; color: string }) => (
  <View className="rounded-full px-2 py-0.5" style={{ backgroundColor: badgeFill(color) }}>
    <Text className="text-2xs font-semibold" style={{ color: badgeForeground(color) }}>
      {label}
    </Text>
  </View>
)

export const StatusDot = ({ status }: { status: ServerStatus | 'disabled' }) => (
  <Animated.View style={status === 'pending' ? PULSE : undefined} key={status}>
    <View
      className={cn(
        'size-2.5 rounded-full',
        status === 'disabled' ? 'border-muted-foreground border' : STATUS_LOOKS[status].dot,
      )}
    />
  </Animated.View>
)

const rowTitle = ({ name, provider, baseUrl }: Server) =>
  name?.trim() || (provider === 'plex_manual' ? 'Plex' : (URL.parse(baseUrl)?.hostname ?? baseUrl))

export function ConnectedServerRow({
  server,
  health,
  onPress,
  onSignIn,
}: {
  server: Server
  health: ServerHealthSummary | undefined
  onPress: () => void
  onSignIn: () => void
}) {
  const haptics = useHapticsSetting()
  const { uuid, provider, username } = server
  const status = server.enabled === 'true' ? (health?.status ?? 'pending') : 'disabled'
  const needsSignIn = status === 'auth_failed'
  const isStoryteller = provider === 'storyteller_manual'
  const offersLogin = isStoryteller && (needsSignIn || !username)
  const summary = useServerProcessingSummary(isStoryteller && status !== 'disabled' ? uuid : undefined)
  const libraries =
    health && (health.libraryCount ? countOf(health.libraryCount, 'library', 'libraries') : 'No libraries')
  // The space keeps the line's height while neither is known
  const facts = [libraries, username].filter(Boolean).join(' · ') || '\u00a0'

  return (
    <View className={cn(status === 'disabled' && 'opacity-50')}>
      <Pressable
        role="button"
        accessibilityLabel={`View ${rowTitle(server)} server details`}
        aria-describedby={`server-status-${uuid}`}
        testID={`server-row-${provider}`}
        onPress={() => {
          void haptics.selectionAsync()
          onPress()
        }}
        className="hover:bg-secondary/25 min-h-16 flex-row items-center gap-3 px-5 py-3 active:opacity-[0.96]"
      >
        <View
          id={`server-status-${uuid}`}
          role="img"
          accessibilityLabel={status === 'disabled' ? 'Disabled' : STATUS_LOOKS[status].label}
        >
          <StatusDot status={status} />
        </View>
        <Icon name={PROVIDER_FACTS[provider].icon} size={18} className="text-muted-foreground" />
        <View className="min-w-0 flex-1 gap-0.5">
          <Text numberOfLines={1}>{rowTitle(server)}</Text>
          {needsSignIn ? (
            <Text className={cn('text-sm', STATUS_LOOKS.auth_failed.text)}>
              Sign in again{username ? ` as ${username}` : ''}
            </Text>
          ) : (
            <Text variant="muted" numberOfLines={1} className="text-sm">
              {facts}
            </Text>
          )}
          {summary && (
            <Text numberOfLines={1} className="text-primary text-xs">
              {summary}
            </Text>
          )}
        </View>
        <View className="items-end gap-1">
          <Pill label={PROVIDER_FACTS[provider].name} color={serverColorHex(server)} />
          {status === 'disabled' && <Pill label="Disabled" color={NEUTRAL_SERVER_COLOR} />}
        </View>
        <RowChevron className="-me-1" />
      </Pressable>
      {(offersLogin || needsSignIn) && (
        <View className="px-5 pb-3">
          {offersLogin ? (
            <LoginButton serverUrl={server.baseUrl} serverUuid={uuid} />
          ) : (
            <Button size="flex" onPress={onSignIn}>
              <Text>Sign in again</Text>
            </Button>
          )}
        </View>
      )}
    </View>
  )
}
