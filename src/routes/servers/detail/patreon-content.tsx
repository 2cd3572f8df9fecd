import { useTabRouter } from '#app/features/navigation/tab-router.ts'
import { SwitchRow } from '#app/features/settings/rows.tsx'
import { useSettings } from '#app/features/settings/use-settings.ts'
import { useGetPatreonAuthStatusQuery } from '#app/services/patreon/endpoints.ts'
import { SignInAgainRow } from '#app/services/patreon/screens/sign-in-again-row.tsx'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import type { ServerBodyProps } from './provider-bodies.ts'

export function PatreonContent({ server }: ServerBodyProps) {
  const { tabPush } = useTabRouter()
  const { preferences, update } = useSettings()
  const { data: session } = useGetPatreonAuthStatusQuery()
  const account = server.username || server.name
  return (
    <ListSection header="Patreon">
      {session?.expired ? (
        <SignInAgainRow />
      ) : (
        <ListRow
          title="Account"
          subtitle={account ? `Connected as ${account}` : 'Connected'}
          icon="person.crop.circle"
        />
      )}
      <SwitchRow
        title="Paid Creators Only"
        subtitle="Hide creators you follow for free"
        icon="heart"
        value={preferences.patreonPaidOnly}
        onValueChange={(value) => update({ name: 'patreonPaidOnly', value })}
      />
      <ListRow
        title="Browse Campaigns"
        subtitle="View and sync posts from your subscribed creators"
        icon="books.vertical"
        onPress={() => tabPush(`patreon-catalog/${server.uuid}`)}
      />
    </ListSection>
  )
}
