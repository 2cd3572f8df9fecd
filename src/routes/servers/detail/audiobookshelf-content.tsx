import { useTabRouter } from '#app/features/navigation/tab-router.ts'
import { useGetServerPodcastShowCountQuery } from '#app/features/podcasts/endpoints.ts'
import { countOf } from '#app/lib/text/format.ts'
import { useGetGlobalPreferencesQuery } from '#app/store/preference-endpoints.ts'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import type { ServerBodyProps } from './provider-bodies.ts'
import { ServerBooksRow } from './server-books-row.tsx'

/** Null for a server without shows. */
function serverPodcastsRow(showCount: number, podcastsOn: boolean) {
  if (!(showCount > 0)) return null
  const shows = `${countOf(showCount, 'show')} on this server`
  return podcastsOn
    ? { subtitle: 'On', footer: `${shows}. Show Podcasts, auto-download and speed apply to every show.` }
    : { subtitle: 'Off', footer: `${shows}, hidden while podcasts are off.` }
}

export function AudiobookshelfContent({ server: { uuid: serverUuid, provider } }: ServerBodyProps) {
  const { tabPush } = useTabRouter()
  const { currentData: showCount = 0 } = useGetServerPodcastShowCountQuery({ serverUuid })
  const { data: preferences } = useGetGlobalPreferencesQuery()
  const podcasts = serverPodcastsRow(showCount, preferences?.podcasts.enabled ?? false)
  return (
    <>
      <ListSection>
        <ListRow
          title="Browse Library"
          subtitle="Everything on the server"
          icon="headphones"
          onPress={() => tabPush(`abs-library/${serverUuid}`)}
        />
        <ServerBooksRow serverUuid={serverUuid} providerType={provider} />
      </ListSection>
      {podcasts && (
        <ListSection header="Podcasts" footer={podcasts.footer}>
          <ListRow
            title="Podcast Settings"
            subtitle={podcasts.subtitle}
            icon="mic"
            chevron
            testID="server-podcast-settings"
            onPress={() => tabPush('settings/podcasts')}
          />
        </ListSection>
      )}
    </>
  )
}
