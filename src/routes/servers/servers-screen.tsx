import { lazy, Suspense } from 'react'
import {
  BOOK_LINKING_ENABLED,
  DEV_FEATURES_ENABLED,
  READING_ACCOUNTS_ENABLED,
  SOURCE_HOMES_ENABLED,
} from '#app/core/build-flags.ts'
import { sortServersByProvider } from '#app/database/servers/provider-facts.ts'
import { NEUTRAL_SERVER_COLOR } from '#app/database/servers/server-colors.ts'
import type { Server } from '#app/database/servers/servers.ts'
import { isLecternCloudServer } from '#app/database/servers/sources.ts'
import { useGetLibraryBookCountQuery } from '#app/features/library/index-endpoints.ts'
import { useTabRouter } from '#app/features/navigation/tab-router.ts'
import { ReadingAccountsSection } from '#app/features/reading-accounts/screens/accounts-section.tsx'
import { canAddServerOf } from '#app/features/sources/add-server.ts'
import {
  connectionEndpoints,
  useListServerHealthQuery,
} from '#app/features/sources/health/connection-endpoints.ts'
import { useServerHealthPolling } from '#app/features/sources/health/use-server-health-polling.ts'
import { hrefInTab, serverSignInTarget } from '#app/features/sources/reauth-target.ts'
import { useListServersQuery } from '#app/features/sources/server-endpoints.ts'
import { ServersPageLayout } from '#app/features/sources/servers-page-layout.tsx'
import { syncServerByProvider } from '#app/features/sources/sync-dispatch.ts'
import { countOf } from '#app/lib/text/format.ts'
import {
  type CloudSession,
  useLecternCloudUiState,
  useOffersLecternCloud,
} from '#app/services/lectern-cloud/ui-state.ts'
import { useAppDispatch } from '#app/store/hooks.ts'
import { useGetGlobalPreferencesQuery } from '#app/store/preference-endpoints.ts'
import { useIsFocused, useIsNotBackground } from '#app/ui/layout/focus-hooks.ts'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { usePullRefresh } from '#app/ui/lists/pull-refresh.ts'
import { RowValue } from '#app/ui/settings/sections.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'
import { AllBooksRow, LARGE_ROW } from './all-books-row.tsx'
import { ADDABLE_PROVIDERS, PROVIDER_TEXTS } from './provider-texts.ts'
import { SerialsSection } from './serials-section.tsx'
import { ConnectedServerRow, Pill, useServerProcessingSummary } from './server-list.tsx'

const AutoAddSection = lazy(async () => ({
  default: (await import('#app/features/developer/screens/auto-add-section.tsx')).AutoAddSection,
}))

function lecternCloudSubtitle({ hasServerRecord, hasAccessToken }: CloudSession): string {
  if (!hasServerRecord) return 'Tap to set up your Lectern Cloud library.'
  return hasAccessToken ? 'Ready. Open Lectern Cloud.' : 'Refreshing Lectern Cloud session...'
}

function HostedSection({
  cloud,
  serverInUse,
}: {
  cloud: CloudSession & { cloudEnabled: boolean }
  serverInUse: Server | null
}) {
  const { tabPush } = useTabRouter()
  const summary = useServerProcessingSummary(serverInUse?.uuid)
  return (
    <ListSection header={!SOURCE_HOMES_ENABLED && 'Lectern Cloud'}>
      <ListRow
        {...(SOURCE_HOMES_ENABLED && LARGE_ROW)}
        className={cn('bg-primary/10', SOURCE_HOMES_ENABLED && LARGE_ROW.className)}
        title="Lectern Cloud"
        subtitle={lecternCloudSubtitle(cloud)}
        icon="icloud.fill"
        iconClassName={cn(cloud.cloudEnabled && (cloud.hasAccessToken ? 'text-green-600' : 'text-red-500'))}
        trailing={summary && <RowValue>{summary}</RowValue>}
        onPress={() => tabPush('lectern-cloud')}
      />
    </ListSection>
  )
}

function LocalLibrarySection() {
  const { tabPush } = useTabRouter()
  const count = useGetLibraryBookCountQuery({ localOnly: true }).data
  const color = useGetGlobalPreferencesQuery().data?.localLibraryColor
  if (!count) return null
  return (
    <ListSection header="Local Library">
      <ListRow
        title="Local Library"
        subtitle={`${countOf(count, 'book')} imported from this device`}
        icon="iphone"
        trailing={<Pill label="Local" color={color ?? NEUTRAL_SERVER_COLOR} />}
        chevron
        onPress={() => tabPush(SOURCE_HOMES_ENABLED ? 'source/local' : 'local-library')}
      />
    </ListSection>
  )
}

function AddServerList({ hasPlex }: { hasPlex: boolean }) {
  const { router, tabPush } = useTabRouter()
  // One Plex account provides all of its servers
  const providers = ADDABLE_PROVIDERS.filter(
    (provider) => canAddServerOf(provider) && !(provider === 'plex_manual' && hasPlex),
  )
  return (
    <ListSection
      header="Add a Server"
      footer="Storyteller is the open-source server you host yourself. Lectern Cloud is our hosted service, coming soon, no setup required."
    >
      {providers.map((provider) => (
        <ListRow
          key={provider}
          {...PROVIDER_TEXTS[provider].row}
          onPress={() =>
            provider === 'plex_manual' ? router.push('/plex/auth') : tabPush(`server?provider=${provider}`)
          }
        />
      ))}
    </ListSection>
  )
}

/** Checks the servers while the screen is in front. Pulling it down checks all of them and then syncs them. */
function useServerHealth(servers: readonly Server[]) {
  const dispatch = useAppDispatch()
  const { data: summaries = [] } = useListServerHealthQuery()
  const [isFocused, isNotBackground] = [useIsFocused(), useIsNotBackground()]
  const check = (serverUuid: string) =>
    dispatch(
      connectionEndpoints.endpoints.checkServerConnectionsHealth.initiate({ serverUuid }, { track: false }),
    )
  useServerHealthPolling({
    serverUuids: servers.map(({ uuid }) => uuid),
    statusByServer: new Map(summaries.map(({ serverUuid, status }) => [serverUuid, status])),
    enabled: isFocused && isNotBackground,
    check,
  })
  const pull = usePullRefresh(async () => {
    await Promise.all(servers.map(({ uuid }) => check(uuid)))
    await Promise.all(servers.map(({ provider, uuid }) => syncServerByProvider(dispatch, provider, uuid)))
  })
  return { pull, healthOf: (uuid: string) => summaries.find(({ serverUuid }) => serverUuid === uuid) }
}

/** Also used by the library tab, which has the button to add books in its header. */
export function ServersPage({ offersImport = true }: { offersImport?: boolean }) {
  const { router, tab, tabPush } = useTabRouter()
  const { data: allServers = [], isLoading } = useListServersQuery()
  const autoLinkBooks = useGetGlobalPreferencesQuery().data?.autoLinkBooks
  const cloud = useLecternCloudUiState()
  const offersCloud = useOffersLecternCloud()
  const servers = sortServersByProvider(allServers.filter((server) => !isLecternCloudServer(server)))
  const hosted = offersCloud && cloud.cloudEnabled && cloud.hasAccessToken ? cloud.lecternCloudServer : null
  const { pull, healthOf } = useServerHealth(hosted ? [...servers, hosted] : servers)
  const hasServerOf = (wanted: Server['provider']) => servers.some(({ provider }) => provider === wanted)

  if (isLoading)
    return (
      <ServersPageLayout>
        <ListSection header="Storyteller">
          <Text variant="muted" className="px-5 py-4">
            Loading servers...
          </Text>
        </ListSection>
      </ServersPageLayout>
    )
  return (
    <ServersPageLayout {...pull}>
      {!SOURCE_HOMES_ENABLED && <LocalLibrarySection />}
      {offersCloud && <HostedSection cloud={cloud} serverInUse={hosted} />}
      {SOURCE_HOMES_ENABLED && (
        <>
          <ListSection>
            <AllBooksRow onPress={() => tabPush('all-books')} />
          </ListSection>
          <LocalLibrarySection />
        </>
      )}
      {offersImport && (
        <ListSection>
          <ListRow
            title="Add Books"
            subtitle="Browse a catalog or import a file"
            icon="plus"
            chevron
            onPress={() => tabPush('add-books')}
          />
        </ListSection>
      )}
      {servers.length > 0 && (
        <ListSection header="Your Servers">
          {servers.map((server) => (
            <ConnectedServerRow
              key={server.uuid}
              server={server}
              health={healthOf(server.uuid)}
              onPress={() => tabPush(`${SOURCE_HOMES_ENABLED ? 'source' : 'server-detail'}/${server.uuid}`)}
              onSignIn={() => router.push(hrefInTab(serverSignInTarget(server), tab))}
            />
          ))}
        </ListSection>
      )}
      <AddServerList hasPlex={hasServerOf('plex_manual')} />
      {BOOK_LINKING_ENABLED && (
        <ListSection header="Across sources">
          <ListRow
            title="Linked Books"
            icon="link"
            chevron
            trailing={<RowValue>{autoLinkBooks ? 'Automatic' : 'Manual'}</RowValue>}
            onPress={() => tabPush('settings/linked-books')}
          />
        </ListSection>
      )}
      {READING_ACCOUNTS_ENABLED && <ReadingAccountsSection />}
      {DEV_FEATURES_ENABLED && (
        <Suspense>
          <AutoAddSection servers={servers} />
        </Suspense>
      )}
      <SerialsSection hasPatreonServer={hasServerOf('patreon_manual')} />
    </ServersPageLayout>
  )
}
