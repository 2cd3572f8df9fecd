import type { Server } from '#app/database/servers/servers.ts'
import { useTabRouter } from '#app/features/navigation/tab-router.ts'
import { SwitchRow } from '#app/features/settings/rows.tsx'
import {
  useListServerLibrariesQuery,
  useSetServerLibraryEnabledMutation,
} from '#app/features/sources/server-endpoints.ts'
import { asSentence } from '#app/lib/errors/error-text.ts'
import { showAlert } from '#app/platform/display/dialogs.ts'
import { storedRequestAccess } from '#app/services/bookorbit/requests/request.ts'
import { bookOrbitSyncRequested } from '#app/store/actions.ts'
import { useAppDispatch, useAppSelector } from '#app/store/hooks.ts'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { ServerBooksRow } from './server-books-row.tsx'

function LibrariesSection({ serverUuid }: { serverUuid: string }) {
  const dispatch = useAppDispatch()
  const { data: libraries = [], isLoading } = useListServerLibrariesQuery({ serverUuid })
  const [setEnabled, { isLoading: isSaving }] = useSetServerLibraryEnabledMutation()
  const syncError = useAppSelector(({ library }) => library.serverSyncErrors[serverUuid])
  const isSyncing = useAppSelector(({ library }) => library.serversSyncing.includes(serverUuid))
  const sync = () => dispatch(bookOrbitSyncRequested({ serverUuid }))

  async function switchLibrary(libraryUuid: string, enabled: boolean) {
    const { error } = await setEnabled({ serverUuid, libraryUuid, enabled })
    if (error) void showAlert('Could not update library', 'Please try again.')
    else sync()
    return !error
  }

  return (
    <ListSection
      header="Your BookOrbit libraries"
      footer="Enabled libraries appear in your Lectern library. Downloaded books stay on this device when you disable a library."
    >
      {syncError && (
        <ListRow
          title="Library sync failed"
          subtitle={`${asSentence(syncError.message)} Tap to retry.`}
          allowMultilineSubtitle
          onPress={sync}
        />
      )}
      {!syncError && !libraries.length && (
        <ListRow
          title={isLoading || isSyncing ? 'Loading libraries…' : 'No libraries available'}
          subtitle="Tap to check the libraries shared with your account."
          onPress={sync}
        />
      )}
      {libraries.map(({ uuid, label, enabled }) => (
        <SwitchRow
          key={uuid}
          title={label}
          accessibilityLabel={`Include ${label}`}
          value={enabled === 'true'}
          disabled={isSaving}
          onValueChange={(on) => switchLibrary(uuid, on)}
        />
      ))}
    </ListSection>
  )
}

export function BookOrbitContent({ server }: { server: Server }) {
  const { uuid, userPermissions } = server
  const { tabPush } = useTabRouter()
  const access = storedRequestAccess(userPermissions)
  const name = access.username ?? server.username
  return (
    <>
      {!!name && (
        <ListSection>
          <ListRow icon="person.fill" title="Account" subtitle={`Logged in as ${name}`} />
        </ListSection>
      )}
      <ListSection>
        <ServerBooksRow serverUuid={uuid} providerType="bookorbit_manual" />
      </ListSection>
      <LibrariesSection serverUuid={uuid} />
      <ListSection
        header="Requests"
        footer="Ask this server for an ebook or audiobook it doesn't have yet. BookOrbit looks for a copy and adds it to your library."
      >
        <ListRow
          icon="tray.fill"
          testID="bookorbit-requests-row"
          title="Book Requests"
          subtitle={
            userPermissions && !access.allowed
              ? 'Needs the Request books permission on your account'
              : "Your requests and what's on the way"
          }
          onPress={() => tabPush(`bookorbit-requests/${uuid}`)}
        />
        {access.approver && (
          <ListRow
            icon="person.crop.circle.badge.checkmark"
            testID="bookorbit-requests-admin-row"
            title="Manage Requests"
            subtitle="Everyone's requests, to approve or reject"
            onPress={() => tabPush(`bookorbit-requests-admin/${uuid}`)}
          />
        )}
      </ListSection>
    </>
  )
}
