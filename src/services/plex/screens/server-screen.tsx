import { router, Stack } from 'expo-router'
import { useEffect } from 'react'
import { ActivityIndicator } from 'react-native'
import { ServersPageLayout } from '#app/features/sources/servers-page-layout.tsx'
import { countOf } from '#app/lib/text/format.ts'
import type { PlexDevice } from '#app/services/plex/account/records.ts'
import {
  clearServerLibraries,
  discoverServers,
  selectPlexUserName,
} from '#app/services/plex/account/slice.ts'
import { useAppDispatch, useAppSelector } from '#app/store/hooks.ts'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { LibrarySwitchRow, useServerLibraries } from './library-switches.tsx'
import { RetryCard, Waiting } from './shared.tsx'

const header = {
  unstable_headerRightItems: () => [
    { type: 'button' as const, label: 'Done', onPress: () => router.dismissTo('/(root)/(tabs)/home') },
  ],
}

function ServerCard({ device }: { device: PlexDevice }) {
  const { status, libraries } = useServerLibraries(device)
  const count = libraries.length
  if (status === 'known' && !count) return null
  const facts = [
    device.name,
    device.connections.some(({ local }) => local) ? 'Local' : 'Remote',
    count > 0 && countOf(count, 'library', 'libraries'),
  ]
  return (
    <ListSection header={facts.filter(Boolean).join(' · ')}>
      {libraries.map((library) => (
        <LibrarySwitchRow key={library.key} device={device} library={library} />
      ))}
      {!count &&
        (status === 'failed' ? (
          <ListRow
            allowMultilineTitle
            title="Couldn't reach this server. Tap Refresh Servers to try again."
          />
        ) : (
          <ListRow title="Loading libraries..." leading={<ActivityIndicator aria-hidden />} />
        ))}
    </ListSection>
  )
}

export function PlexServerSelectionScreen() {
  const dispatch = useAppDispatch()
  const { discoveredServers, isDiscovering } = useAppSelector(({ plexAuth }) => plexAuth)
  const userName = useAppSelector(selectPlexUserName)
  // After a restart, this also restores the session
  useEffect(() => {
    void dispatch(discoverServers())
  }, [dispatch])

  function refresh() {
    dispatch(clearServerLibraries())
    void dispatch(discoverServers())
  }

  return (
    <ServersPageLayout>
      <Stack.Screen options={header} />
      {!!userName && (
        <ListSection>
          <ListRow icon="person.crop.circle" title={userName} />
        </ListSection>
      )}
      {discoveredServers.map((device) => (
        <ServerCard key={device.clientIdentifier} device={device} />
      ))}
      {discoveredServers.length ? (
        <ListSection>
          <ListRow icon="arrow.clockwise" title="Refresh Servers" chevron={false} onPress={refresh} />
        </ListSection>
      ) : isDiscovering ? (
        <Waiting label="Discovering servers..." />
      ) : (
        <RetryCard
          title="No Servers Found"
          hint="Make sure at least one Plex server is accessible on your network."
          onRetry={refresh}
        />
      )}
    </ServersPageLayout>
  )
}
