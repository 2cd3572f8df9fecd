import { sumBy } from 'es-toolkit/math'
import { useTabRouter } from '#app/features/navigation/tab-router.ts'
import { countOf } from '#app/lib/text/format.ts'
import { useGetPatreonAuthStatusQuery } from '#app/services/patreon/endpoints.ts'
import { useListRoyalRoadFollowsQuery } from '#app/services/royal-road/endpoints.ts'
import { useGetGlobalPreferencesQuery } from '#app/store/preference-endpoints.ts'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'

const PATREON_ROWS = {
  connect: { title: 'Connect Patreon', subtitle: 'Read the posts of creators you support', icon: 'heart' },
  signInAgain: {
    title: 'Sign In to Patreon Again',
    subtitle: 'Patreon ended the session; syncing has stopped',
    icon: 'exclamationmark.triangle',
  },
}

function royalRoadSubtitle(follows: readonly { unreadCount: number }[] | undefined): string {
  if (!follows?.length) return 'Follow stories by their link'
  const unread = sumBy(follows, ({ unreadCount }) => unreadCount)
  return unread ? countOf(unread, 'new chapter') : `${follows.length} followed`
}

function patreonRowOf(
  hasPatreonServer: boolean,
  patreonStatus: { authenticated: boolean; expired: boolean },
) {
  if (!hasPatreonServer || !patreonStatus.authenticated) return PATREON_ROWS.connect
  return patreonStatus.expired ? PATREON_ROWS.signInAgain : null
}

export function SerialsSection({ hasPatreonServer }: { hasPatreonServer: boolean }) {
  const { tabPush } = useTabRouter()
  const { showRoyalRoad, showPatreon } = useGetGlobalPreferencesQuery().data ?? {}
  const { data: follows } = useListRoyalRoadFollowsQuery(undefined, { skip: !showRoyalRoad })
  const { data: patreonStatus } = useGetPatreonAuthStatusQuery(undefined, { skip: !showPatreon })
  const patreonRow = showPatreon && patreonStatus ? patreonRowOf(hasPatreonServer, patreonStatus) : null
  if (!showRoyalRoad && !patreonRow) return null
  return (
    <ListSection header="Serials">
      {showRoyalRoad && (
        <ListRow
          title="Royal Road"
          subtitle={royalRoadSubtitle(follows)}
          icon="text.book.closed"
          onPress={() => tabPush('royal-road')}
        />
      )}
      {patreonRow && <ListRow {...patreonRow} onPress={() => tabPush('patreon-login')} />}
    </ListSection>
  )
}
