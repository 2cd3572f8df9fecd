import { useTabRouter } from '#app/features/navigation/tab-router.ts'
import { PrimarySourceSection } from '#app/features/sources/primary-source-section.tsx'
import { ServersPageLayout } from '#app/features/sources/servers-page-layout.tsx'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { RowValue } from '#app/ui/settings/sections.tsx'
import { useLecternCloudUiState } from './ui-state.ts'

const CONNECTED_GREEN = '#30D158'

export function LecternCloudScreen() {
  const { tabPush } = useTabRouter()
  const cloud = useLecternCloudUiState()
  const { isBootstrapping, connectOrRefresh } = cloud
  const server = cloud.isConnected ? cloud.lecternCloudServer : null
  const footer = cloud.actionError || (cloud.needsAuth ? 'Refreshing your Lectern Cloud session.' : undefined)

  if (!server)
    return (
      <ServersPageLayout>
        <ListSection footer={footer}>
          <ListRow title={cloud.statusBadge} icon="icloud" />
          <ListRow
            title={isBootstrapping ? 'Checking Lectern Cloud access...' : cloud.primaryActionLabel}
            icon="arrow.right.circle"
            allowMultilineTitle
            chevron
            disabled={isBootstrapping}
            onPress={connectOrRefresh}
          />
        </ListSection>
      </ServersPageLayout>
    )

  const account = { Server: cloud.hostName, Username: server.username, 'Support ID': cloud.supportId }
  return (
    <ServersPageLayout>
      <ListSection footer={footer}>
        <ListRow title="Connected" icon="checkmark.icloud.fill" iconColor={CONNECTED_GREEN} />
      </ListSection>
      <ListSection header="Your Cloud">
        <ListRow
          title="Library"
          subtitle="Your books in Lectern Cloud"
          icon="books.vertical"
          onPress={() => tabPush(`server-books/${server.uuid}`)}
        />
        <ListRow title="Upload & Align" icon="arrow.up.doc" onPress={() => tabPush('upload-align')} />
        <ListRow
          title="Queue"
          icon="list.bullet.rectangle"
          onPress={() => tabPush(`server-detail/${server.uuid}`)}
        />
      </ListSection>
      <PrimarySourceSection server={server} />
      <ListSection header="Account">
        {Object.entries(account).map(([title, value]) =>
          value ? <ListRow key={title} title={title} trailing={<RowValue>{value}</RowValue>} /> : null,
        )}
        <ListRow
          title={isBootstrapping ? 'Reconnecting...' : 'Reconnect'}
          icon="arrow.clockwise"
          chevron={false}
          disabled={isBootstrapping}
          onPress={connectOrRefresh}
        />
      </ListSection>
    </ServersPageLayout>
  )
}
