import { skipToken } from '@reduxjs/toolkit/query'
import { upperFirst } from 'es-toolkit/string'
import { useRouter } from 'expo-router'
import { ActivityIndicator, View } from 'react-native'
import { listAllServerLibraries } from '#app/database/servers/libraries.ts'
import { getServerDisplayName } from '#app/database/servers/provider-facts.ts'
import type { WelcomeSignalCounts } from '#app/database/shelves/home-shelves.ts'
import { TBR_LIST_SLUG } from '#app/database/shelves/list-names.ts'
import { useRestoreFromICloud } from '#app/features/backup/cloud/restore-state.ts'
import {
  useGetLibraryBookCountQuery,
  useGetListBookCountsQuery,
} from '#app/features/library/index-endpoints.ts'
import { useListListsQuery } from '#app/features/library/list-endpoints.ts'
import { useTabRouter } from '#app/features/navigation/tab-router.ts'
import { useGetServerPodcastShowCountQuery } from '#app/features/podcasts/endpoints.ts'
import { hrefInTab, type ReauthTarget } from '#app/features/sources/reauth-target.ts'
import { useListServersQuery } from '#app/features/sources/server-endpoints.ts'
import { countOf } from '#app/lib/text/format.ts'
import { HAS_ICLOUD, PULL_DOWN } from '#app/platform/system.ts'
import { useAppSelector } from '#app/store/hooks.ts'
import { useGetGlobalPreferencesQuery } from '#app/store/preference-endpoints.ts'
import { Button } from '#app/ui/controls/button.tsx'
import { useLoaded } from '#app/ui/hooks/use-loaded.ts'
import { Icon } from '#app/ui/icons/icon.tsx'
import { WarningCard } from '#app/ui/messages/warning-card.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { GlassCard } from '#app/ui/theme/glass.tsx'

/** Keeps the height of the line. */
const NOT_KNOWN_YET = '\u00a0'

function useLibraryStats() {
  const books = useGetLibraryBookCountQuery().data
  const downloaded = useGetLibraryBookCountQuery({ download: 'downloaded' }).data
  const listCounts = useGetListBookCountsQuery().data
  const toBeRead = useListListsQuery().data?.find(({ slug }) => slug === TBR_LIST_SLUG)
  return [
    { label: 'Books', value: books },
    { label: 'On device', value: downloaded },
    ...(toBeRead
      ? [
          {
            label: toBeRead.shortName ?? toBeRead.name,
            value: listCounts && (listCounts[toBeRead.uuid] ?? 0),
          },
        ]
      : []),
  ]
}

export function HomeWelcomeCard({ signals }: { signals?: WelcomeSignalCounts }) {
  const stats = useLibraryStats()
  const news = [
    signals?.newBooks ? `${countOf(signals.newBooks, 'new book')} since last open` : [],
    signals?.transcriptionsFinished
      ? `${countOf(signals.transcriptionsFinished, 'transcription')} finished`
      : [],
  ].flat()
  return (
    <GlassCard tone="raised" className="gap-4 p-4 md:flex-row md:items-center">
      <View className="gap-1 md:flex-1">
        <Text role="heading" aria-level={2} className="text-xl font-semibold">
          Welcome back
        </Text>
        {news.map((line) => (
          <Text key={line} className="text-primary text-sm font-medium">
            {line}
          </Text>
        ))}
        {!news.length && (
          <Text variant="muted" className="text-sm">
            {`Continue reading, listen hands-free, or ${PULL_DOWN} to sync the latest books.`}
          </Text>
        )}
      </View>
      <View className="flex-row gap-2 md:w-96">
        {stats.map(({ label, value }) => (
          <View
            key={label}
            accessible
            role="group"
            accessibilityLabel={`${value ?? ''} ${label}`}
            className="bg-foreground/5 flex-1 items-center rounded-xl px-2 py-2.5"
          >
            <Text className="text-xl font-semibold tabular-nums">{value ?? NOT_KNOWN_YET}</Text>
            <Text
              variant="muted"
              numberOfLines={1}
              adjustsFontSizeToFit
              minimumFontScale={0.7}
              className="text-xs"
            >
              {label}
            </Text>
          </View>
        ))}
      </View>
    </GlassCard>
  )
}

export function ServerReauthBanner({
  label,
  target,
  serverUuids,
}: {
  label: string
  target: ReauthTarget
  serverUuids: readonly string[]
}) {
  const router = useRouter()
  const trying = useAppSelector(({ library }) =>
    serverUuids.some((uuid) => library.serversSyncing.includes(uuid)),
  )
  return (
    <WarningCard
      message={label}
      accessibilityHint="Opens sign-in"
      testID="home-reauth-banner"
      className="min-h-11 py-2"
      onPress={() => router.push(hrefInTab(target, 'home'))}
    >
      {trying && (
        <ActivityIndicator
          size="small"
          accessibilityLabel="Trying to reconnect"
          testID="home-reauth-banner-trying"
        />
      )}
    </WarningCard>
  )
}

type ActionProps = {
  icon: string
  label: string
  hint: string
  primary?: boolean
  asLink?: boolean
  onPress?: () => void
}

/** Disabled without `onPress`. */
const ActionButton = ({ icon, label, hint, primary = false, asLink = false, onPress }: ActionProps) => (
  <Button
    variant={primary ? 'default' : 'outline'}
    role={asLink ? 'link' : 'button'}
    accessibilityLabel={label}
    accessibilityHint={hint}
    disabled={!onPress}
    onPress={onPress}
    className="rounded-full"
  >
    <Icon name={icon} size={16} className={primary ? 'text-primary-foreground' : 'text-foreground'} />
    <Text className="font-semibold">{label}</Text>
  </Button>
)

function useNoBooksText(): string {
  const servers = useListServersQuery().data?.filter(({ enabled }) => enabled === 'true') ?? []
  const { serversSyncing, serverSyncErrors } = useAppSelector(({ library }) => library)
  const { data: libraries = [] } = useLoaded(listAllServerLibraries, [])
  const areLibrariesOff = servers.every(({ uuid }) => {
    const own = libraries.filter(({ serverUuid }) => serverUuid === uuid)
    return own.length > 0 && own.every(({ enabled }) => enabled === 'false')
  })
  const failed = servers.find(({ uuid }) => serverSyncErrors[uuid])
  if (serversSyncing.length) return 'Your servers are being read. Their books appear here.'
  if (!servers.length) return 'Your servers are switched off.'
  if (areLibrariesOff) return 'All libraries of your servers are switched off.'
  if (failed)
    return `${getServerDisplayName(failed)} couldn't be read: ${serverSyncErrors[failed.uuid]!.message}`
  // A new server may not have been read yet, when the app was closed soon after
  return `No books have come from your servers yet. ${upperFirst(PULL_DOWN)} to sync.`
}

/** Says why Home has no shelves although there are servers. `hasBooks` is true when the user has hidden them all. */
export function HomeNoShelvesCard({ hasBooks }: { hasBooks: boolean }) {
  const { tabPush } = useTabRouter()
  const noBooks = useNoBooksText()
  const podcastsOn = useGetGlobalPreferencesQuery().data?.podcasts.enabled
  const hiddenShows = useGetServerPodcastShowCountQuery(podcastsOn ? skipToken : {}).currentData ?? 0
  const { text, icon, label, hint, path } = hasBooks
    ? {
        text: 'All shelves with books are hidden.',
        icon: 'line.3.horizontal.decrease.circle',
        label: 'Shelf Order',
        hint: 'Choose which shelves Home shows',
        path: 'settings/home-shelf-order',
      }
    : hiddenShows
      ? {
          text: `${countOf(hiddenShows, 'show')} on your servers, hidden while podcasts are off.`,
          icon: 'mic',
          label: 'Podcast Settings',
          hint: 'Turn podcasts on',
          path: 'settings/podcasts',
        }
      : {
          text: noBooks,
          icon: 'plus.circle',
          label: 'Add Books & Sources',
          hint: 'Connect a library server or import books from this device',
          path: 'servers',
        }
  return (
    <GlassCard tone="raised" className="w-full max-w-120 gap-2 self-center p-5 md:mt-16">
      <Text role="heading" aria-level={2} className="text-xl font-medium">
        Nothing to show yet
      </Text>
      <Text variant="muted" className="text-sm">
        {text}
      </Text>
      <View className="mt-3">
        <ActionButton primary asLink icon={icon} label={label} hint={hint} onPress={() => tabPush(path)} />
      </View>
    </GlassCard>
  )
}

export function HomeEmptyLibraryCard() {
  const { tabPush } = useTabRouter()
  const { restore, running } = useRestoreFromICloud()
  const linkTo = (path: string) => ({ asLink: true, onPress: () => tabPush(path) })
  return (
    <GlassCard tone="raised" className="w-full max-w-120 gap-2 self-center p-5 md:mt-16">
      <Text role="heading" aria-level={2} className="text-xl font-medium">
        Welcome to Lectern Voduro
      </Text>
      <Text variant="muted" className="text-sm">
        Add books from a library server or this device, or bring everything across from a backup.
      </Text>
      <View className="mt-3 gap-2.5">
        <ActionButton
          primary
          icon="plus.circle"
          label="Add Books & Sources"
          hint="Connect a library server or import books from this device"
          {...linkTo('servers')}
        />
        {HAS_ICLOUD ? (
          <ActionButton
            icon="icloud.and.arrow.down"
            label={running ? 'Restoring from iCloud…' : 'Restore from iCloud'}
            hint="Pulls your latest iCloud backup and settings"
            onPress={running ? undefined : restore}
          />
        ) : (
          <ActionButton
            icon="icloud.and.arrow.down"
            label="Restore from Cloud (coming soon)"
            hint="Cloud restore is not available yet"
          />
        )}
        <ActionButton
          icon="square.and.arrow.down"
          label="Restore from Backup File"
          hint="Import and restore a backup file, including one from another device"
          {...linkTo('settings/server-backup')}
        />
        <ActionButton
          icon="questionmark.circle"
          label="Help & Tutorials"
          hint="Learn what Lectern Voduro does and how to use it"
          {...linkTo('settings/getting-started')}
        />
      </View>
    </GlassCard>
  )
}
