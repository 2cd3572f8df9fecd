import { useRef, useState } from 'react'
import { ActivityIndicator } from 'react-native'
import { logger } from '#app/core/logging/logger.ts'
import type { Server } from '#app/database/servers/servers.ts'
import { useListServersQuery, useSetServerEnabledMutation } from '#app/features/sources/server-endpoints.ts'
import { showAlert } from '#app/platform/display/dialogs.ts'
import { fetchLibrarySectionsRacing } from '#app/services/plex/account/connection-race.ts'
import type { PlexDevice, PlexDirectory } from '#app/services/plex/account/records.ts'
import { readMachineToken } from '#app/services/plex/account/resources.ts'
import { useSetActivePlexLibraryMutation } from '#app/services/plex/endpoints.ts'
import { plexSyncRequested } from '#app/store/actions.ts'
import { useAppDispatch, useAppSelector } from '#app/store/hooks.ts'
import { Switch } from '#app/ui/controls/switch.tsx'
import { ListRow } from '#app/ui/lists/list-row.tsx'

type Library = { key: string; title: string; row?: Server }

/** Returns the libraries that were used before, then the others on the server. */
function mergeLibraries(rows: readonly Server[], sections: readonly PlexDirectory[]): Library[] {
  const libraries = new Map<string, Library>()
  for (const row of rows) {
    const { plexSectionId: key, plexLibraryTitle, name } = row
    // Early versions named a row "<machine> - <library>"
    const title = plexLibraryTitle || name?.split(' - ').slice(1).join(' - ') || 'Library'
    if (key) libraries.set(key, { key, title, row })
  }
  for (const { key, title } of sections) libraries.set(key, { ...libraries.get(key), key, title })
  return [...libraries.values()]
}

/** `status` is undefined until the server has been asked. */
export function useServerLibraries({ clientIdentifier }: PlexDevice) {
  const live = useAppSelector(({ plexAuth }) => plexAuth.librariesByServer[clientIdentifier])
  const { data: servers = [] } = useListServersQuery()
  const rows = servers.filter(({ plexMachineIdentifier }) => plexMachineIdentifier === clientIdentifier)
  return { rows, status: live?.status, libraries: mergeLibraries(rows, live?.sections ?? []) }
}

export function LibrarySwitchRow({
  device,
  library: { key, title, row },
}: {
  device: PlexDevice
  library: Library
}) {
  const dispatch = useAppDispatch()
  const { accessToken, librariesByServer } = useAppSelector(({ plexAuth }) => plexAuth)
  const [setActivePlexLibrary] = useSetActivePlexLibraryMutation()
  const [setServerEnabled] = useSetServerEnabledMutation()
  const [isBusy, setIsBusy] = useState(false)
  const isRunning = useRef(false)

  async function switchOn() {
    const token = (await readMachineToken(device)) || accessToken || ''
    const baseUrl =
      librariesByServer[device.clientIdentifier]?.winningUri ??
      (await fetchLibrarySectionsRacing(device.connections, token))?.winningUri
    if (!baseUrl) return void showAlert('Error', 'Could not connect to this server.')
    const { serverUuid } = await setActivePlexLibrary({
      machineIdentifier: device.clientIdentifier,
      serverName: device.name,
      sectionKey: key,
      sectionTitle: title,
      presentKeys: librariesByServer[device.clientIdentifier]?.sections?.map((section) => section.key),
      accessToken: token || null,
      connections: JSON.stringify(device.connections),
      baseUrl,
    }).unwrap()
    dispatch(plexSyncRequested({ serverUuid }))
  }

  async function handleToggle(on: boolean) {
    if (isRunning.current) return
    isRunning.current = true
    setIsBusy(true)
    try {
      if (on) await switchOn()
      else if (row) await setServerEnabled({ uuid: row.uuid, enabled: false }).unwrap()
    } catch (error) {
      logger.error('Failed to toggle Plex library', error)
      void showAlert('Error', on ? 'Failed to enable library.' : 'Failed to disable library.')
    }
    isRunning.current = false
    setIsBusy(false)
  }

  const label = `${device.name} ${title}`
  return (
    <ListRow
      title={title}
      trailing={
        isBusy ? (
          <ActivityIndicator accessibilityLabel={`Switching ${label}`} />
        ) : (
          <Switch
            accessibilityLabel={label}
            checked={row?.enabled === 'true'}
            onCheckedChange={handleToggle}
          />
        )
      }
    />
  )
}
