import { sumBy } from 'es-toolkit/math'
import { useTabRouter } from '#app/features/navigation/tab-router.ts'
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

type Props = {
  hasPatreonServer: boolean
  follows?: readonly { unreadCount: number }[]
  patreonStatus?: { authenticated: boolean; expired: boolean }
}

function royalRoadSubtitle(follows: Props['follows']): string {
  if (!follows?.length) return 'Follow stories by their link'
  const unread = sumBy(follows, ({ unreadCount }) => unreadCount)
  return unread ? `${unread} new chapters` : `${follows.length} followed`
}

function patreonRowOf({ hasPatreonServer, patreonStatus }: Props) {
  if (!hasPatreonServer || !patreonStatus?.authenticated) return PATREON_ROWS.connect
  return patreonStatus.expired ? PATREON_ROWS.signInAgain : null
}

export function SerialsSection(props: Props) {
  const { tabPush } = useTabRouter()
  const { showRoyalRoad, showPatreon } = useGetGlobalPreferencesQuery().data ?? {}
  const patreonRow = showPatreon ? patreonRowOf(props) : null
  if (!showRoyalRoad && !patreonRow) return null
  return (
    <ListSection header="Serials">
      {showRoyalRoad && (
        <ListRow
          title="Royal Road"
          subtitle={royalRoadSubtitle(props.follows)}
          icon="text.book.closed"
          onPress={() => tabPush('royal-road')}
        />
      )}
      {patreonRow && <ListRow {...patreonRow} onPress={() => tabPush('patreon-login')} />}
    </ListSection>
  )
}
