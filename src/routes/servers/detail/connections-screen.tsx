import { type ReactNode, useRef } from 'react'
import { View } from 'react-native'
import type { Server } from '#app/database/servers/servers.ts'
import {
  type ServerConnectionView,
  useCheckServerConnectionsHealthMutation,
  useListServerConnectionsQuery,
  useTestServerConnectionMutation,
} from '#app/features/sources/health/connection-endpoints.ts'
import { parseHealthStatus } from '#app/features/sources/health/health-rules.ts'
import { ServersPageLayout } from '#app/features/sources/servers-page-layout.tsx'
import { alertFailure } from '#app/platform/display/dialogs.ts'
import { lastCheckedText, STATUS_LOOKS } from '#app/routes/servers/status-texts.ts'
import { useRouteServer } from '#app/routes/servers/use-route-server.ts'
import { useNow } from '#app/ui/hooks/today.ts'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'
import {
  type ConnectionEditor,
  EditConnectionSheet,
  InsecureLabel,
  RemovableConnection,
  SmallButton,
  useOfferedConnection,
} from './connection-editor.tsx'
import { ServerNotFound } from './server-not-found.tsx'

const Detail = ({ children }: { children: ReactNode }) => (
  <Text variant="muted" numberOfLines={1} className="text-xs">
    {children}
  </Text>
)
const Problem = ({ children }: { children: string }) => (
  <Text numberOfLines={3} className="text-destructive text-xs">
    {children}
  </Text>
)

function ConnectionBlock({
  connection,
  onUse,
  onEdit,
  removeButton,
}: {
  connection: ServerConnectionView
  onUse: () => void
  onEdit: () => void
  removeButton: ReactNode
}) {
  const now = useNow()
  const [test, { isLoading: isTesting }] = useTestServerConnectionMutation()
  const { serverUuid, uuid, label, url, lastLatencyMs, lastHttpStatus, lastError } = connection
  const status = parseHealthStatus(connection.lastStatus) ?? 'pending'
  const isOffered = connection.enabled !== 'true'
  const isServerError = status === 'degraded' && (lastHttpStatus ?? 0) >= 500
  return (
    <View className="gap-1.5 px-5 py-3">
      <View className="flex-row items-center gap-3">
        <Text numberOfLines={1} className="min-w-0 flex-1 font-medium">
          {label || url}
        </Text>
        {connection.isActive === 'true' && (
          <Text className={cn('text-xs font-semibold', STATUS_LOOKS.connected.text)}>In use</Text>
        )}
      </View>
      {!!label && <Detail>{url}</Detail>}
      <View className="flex-row flex-wrap gap-x-3">
        <Text className={cn('text-xs font-medium', STATUS_LOOKS[status].text)}>
          {isServerError ? 'Server error' : STATUS_LOOKS[status].label}
        </Text>
        <Detail>{connection.kindLabel}</Detail>
        {connection.insecure && <InsecureLabel />}
        {lastLatencyMs !== null && <Detail>{lastLatencyMs}ms</Detail>}
        {lastHttpStatus !== null && <Detail>HTTP {lastHttpStatus}</Detail>}
        <Detail>{lastCheckedText(connection.lastCheckedAt, now)}</Detail>
      </View>
      {!!lastError && <Problem>{lastError}</Problem>}
      {connection.identityVerified === 0 && (
        <Problem>Answered by a different server, check for a captive portal or a stale address.</Problem>
      )}
      {isOffered && <Detail>Another of your devices uses this address.</Detail>}
      <View className="flex-row gap-2 pt-1">
        <SmallButton
          label={isTesting ? 'Testing…' : 'Test'}
          disabled={isTesting}
          onPress={() => void test({ serverUuid, connectionUuid: uuid })}
        />
        {isOffered ? (
          <SmallButton label="Use" onPress={onUse} />
        ) : (
          <SmallButton label="Edit" variant="ghost" onPress={onEdit} />
        )}
        {removeButton}
      </View>
    </View>
  )
}

function Connections({ server }: { server: Server }) {
  const serverUuid = server.uuid
  const { data: connections = [] } = useListServerConnectionsQuery({ serverUuid })
  const [checkHealth, { isLoading: isTesting }] = useCheckServerConnectionsHealthMutation()
  const editor = useRef<ConnectionEditor>(null)
  const use = useOfferedConnection(server)
  return (
    <ServersPageLayout>
      <ListSection
        header="Addresses"
        footer="The app uses whichever address answers fastest, and falls back automatically when one stops responding. Test checks a single address right now and updates the status immediately instead of waiting for the usual confirmation."
      >
        {connections.map((connection) => (
          <RemovableConnection
            key={connection.uuid}
            connection={connection}
            isOnlyOne={connections.length === 1}
            consequence="The app will stop using this address."
          >
            {(removeButton) => (
              <ConnectionBlock
                connection={connection}
                onUse={() => void use(connection).catch(alertFailure("Couldn't use this address"))}
                onEdit={() => editor.current?.presentEdit(connection)}
                removeButton={removeButton}
              />
            )}
          </RemovableConnection>
        ))}
      </ListSection>
      <ListSection>
        <View className="flex-row gap-2 px-5 py-3">
          <SmallButton label="Add address" onPress={() => editor.current?.presentAdd()} />
          <SmallButton
            label={isTesting ? 'Testing…' : 'Test all'}
            disabled={isTesting}
            onPress={() => void checkHealth({ serverUuid, forceActive: true })}
          />
        </View>
      </ListSection>
      <EditConnectionSheet server={server} ref={editor} />
    </ServersPageLayout>
  )
}

export function ServerConnectionsScreen() {
  const { server, isLoading } = useRouteServer()
  return server ? <Connections server={server} /> : <ServerNotFound isLoading={isLoading} />
}
