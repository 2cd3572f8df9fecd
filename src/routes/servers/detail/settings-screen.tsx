import { useRef, useState } from 'react'
import { View } from 'react-native'
import { getServerDisplayName } from '#app/database/servers/provider-facts.ts'
import { serverColorHex } from '#app/database/servers/server-colors.ts'
import type { Server } from '#app/database/servers/servers.ts'
import {
  useCheckServerConnectionsHealthMutation,
  useListServerConnectionsQuery,
  useSetActiveServerConnectionMutation,
} from '#app/features/sources/health/connection-endpoints.ts'
import { ServersPageLayout } from '#app/features/sources/servers-page-layout.tsx'
import { useReindexServerLibraryMutation } from '#app/features/sources/source-endpoints.ts'
import { showConfirmation } from '#app/platform/display/dialogs.ts'
import { LibraryPageOrderSection } from '#app/routes/library/page-order-section.tsx'
import { STATUS_LOOKS } from '#app/routes/servers/status-texts.ts'
import { useRouteServer } from '#app/routes/servers/use-route-server.ts'
import { ColorPickerDialog } from '#app/ui/controls/color-picker.tsx'
import { Input } from '#app/ui/controls/text-input.tsx'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'
import {
  type ConnectionEditor,
  EditConnectionSheet,
  InsecureLabel,
  RemovableConnection,
  SmallButton,
} from './connection-editor.tsx'
import { ServerNotifySection } from './notify-section.tsx'
import { useServerActions } from './server-actions.ts'
import { ServerNotFound } from './server-not-found.tsx'

function NameSection({ server }: { server: Server }) {
  const { rename } = useServerActions(server)
  const [text, setText] = useState(server.name ?? '')
  const isChanged = text.trim() !== (server.name ?? '').trim()
  const save = () => isChanged && rename(text)
  return (
    <ListSection header="Name" footer="The display name shown for this server in your library.">
      <View className="items-start gap-3 px-5 py-3">
        <Input
          accessibilityLabel="Name"
          placeholder={URL.parse(server.baseUrl)?.hostname}
          autoCapitalize="none"
          autoCorrect={false}
          returnKeyType="done"
          value={text}
          onChangeText={setText}
          onSubmitEditing={save}
        />
        <SmallButton label="Save" variant="default" disabled={!isChanged} onPress={save} />
      </View>
    </ListSection>
  )
}

function ConnectionsSection({ server }: { server: Server }) {
  const serverUuid = server.uuid
  const { data: connections = [] } = useListServerConnectionsQuery({ serverUuid })
  const [activate] = useSetActiveServerConnectionMutation()
  const [checkHealth, { isLoading: isChecking }] = useCheckServerConnectionsHealthMutation()
  const editor = useRef<ConnectionEditor>(null)
  return (
    <>
      <ListSection
        header="Connections"
        footer="Tap a connection to edit. Swipe left to remove. Add a backup URL so the app can fail over when one host is unreachable."
      >
        {connections.map((connection) => (
          <RemovableConnection
            key={connection.uuid}
            connection={connection}
            isOnlyOne={connections.length === 1}
            consequence="The server will stop using this URL for health checks and failover."
          >
            {(removeButton) => (
              <>
                <ListRow
                  title={connection.label || connection.url}
                  subtitle={connection.label ? connection.url : undefined}
                  trailing={
                    connection.isActive === 'true' && (
                      <Text className={cn('text-xs font-semibold', STATUS_LOOKS.connected.text)}>Active</Text>
                    )
                  }
                  onPress={() => editor.current?.presentEdit(connection)}
                />
                <View className="flex-row items-center gap-3 px-5 pb-3">
                  <Text variant="muted" className="text-xs">
                    {connection.kindLabel}
                  </Text>
                  {connection.insecure && <InsecureLabel />}
                  <View className="flex-1" />
                  {connection.isActive !== 'true' && (
                    <SmallButton
                      label="Use"
                      onPress={() => void activate({ serverUuid, connectionUuid: connection.uuid })}
                    />
                  )}
                  {removeButton}
                </View>
              </>
            )}
          </RemovableConnection>
        ))}
        <View className="flex-row gap-2 px-5 py-3">
          <SmallButton label="Add connection" onPress={() => editor.current?.presentAdd()} />
          <SmallButton
            label={isChecking ? 'Checking…' : 'Check health'}
            disabled={isChecking}
            onPress={() => void checkHealth({ serverUuid })}
          />
        </View>
      </ListSection>
      <EditConnectionSheet server={server} ref={editor} />
    </>
  )
}

function ReindexSection({ serverUuid }: { serverUuid: string }) {
  const [reindex, { isLoading }] = useReindexServerLibraryMutation()
  async function confirmAndReindex() {
    const confirmed = await showConfirmation(
      'Re-index library',
      "Re-read every book's metadata and chapters from the server? This can take a while for large libraries.",
      'Re-index',
    )
    if (confirmed) await reindex({ serverUuid })
  }
  return (
    <ListSection
      header="Library"
      footer="Re-reads all book metadata (titles, covers, descriptions) and re-pulls chapters from scratch. Everyday syncing only fetches what changed, so use this if metadata looks stale or wrong."
    >
      <ListRow
        title={isLoading ? 'Re-indexing…' : 'Re-index library'}
        chevron={false}
        disabled={isLoading}
        onPress={() => void confirmAndReindex()}
      />
    </ListSection>
  )
}

function ServerSettings({ server }: { server: Server }) {
  const { recolor, remove } = useServerActions(server)
  const { uuid, provider } = server
  const color = serverColorHex(server)
  const name = getServerDisplayName(server)
  return (
    <ServersPageLayout>
      <NameSection key={server.name} server={server} />
      <ListSection
        header="Color"
        footer="Marks this server on the covers of books you also have elsewhere, and in the Sources list on book details."
      >
        <ListRow
          title="Accent color"
          trailing={
            <ColorPickerDialog label="Accent color" key={color} initialValue={color} onSave={recolor} />
          }
        />
      </ListSection>
      <LibraryPageOrderSection libraryKey={uuid} />
      <ServerNotifySection serverUuid={uuid} serverLabel={name} />
      {provider !== 'lectern_cloud' && <ConnectionsSection server={server} />}
      {provider !== 'opds_manual' && provider !== 'patreon_manual' && <ReindexSection serverUuid={uuid} />}
      <ListSection
        header="Danger Zone"
        footer={`Removing a server ${provider === 'plex_manual' ? 'deletes its books from this device' : 'takes its books out of your library, except those you downloaded'}. The remote server itself is untouched.`}
      >
        <ListRow title="Remove server" destructive chevron={false} onPress={() => remove(name)} />
      </ListSection>
    </ServersPageLayout>
  )
}

export function ServerSettingsScreen() {
  const { server, isLoading } = useRouteServer()
  return server ? <ServerSettings server={server} /> : <ServerNotFound isLoading={isLoading} />
}
