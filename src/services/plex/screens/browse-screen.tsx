import { Stack, useLocalSearchParams } from 'expo-router'
import { useMemo, useState } from 'react'
import { View } from 'react-native'
import { useTabRouter } from '#app/features/navigation/tab-router.ts'
import {
  BrowseCategoryList,
  BrowseCoverGrid,
  BrowseNameList,
  BrowsePage,
  useBrowseStack,
  usePagedRows,
} from '#app/features/shelves/grids/browse-stack.tsx'
import { useListServersQuery } from '#app/features/sources/server-endpoints.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { countOf } from '#app/lib/text/format.ts'
import { showAlert } from '#app/platform/display/dialogs.ts'
import {
  type PlexAlbumCell,
  type PlexAlbumList,
  type PlexNameKind,
  useGetPlexBrowseAlbumsQuery,
  useGetPlexBrowseNamesQuery,
} from '#app/services/plex/endpoints.ts'
import { useAppDispatch } from '#app/store/hooks.ts'
import { InScreenBackButton, useInScreenSystemBack } from '#app/ui/layout/in-screen-back.tsx'
import { findOrSyncBook, RetryCard } from './shared.tsx'

type Level =
  | { kind: 'albums'; title: string; sort: string; filter?: Record<string, string> }
  | { kind: 'names'; title: string; names: PlexNameKind }

const PAGE_SIZE = 60
const AUDIO_ONLY = { audio: true }
const FILTER_FIELDS = { artists: 'artist.id', genre: 'genre', style: 'style', collections: 'collection' }
const CATEGORIES: (Level & { icon: string })[] = [
  { icon: 'clock', kind: 'albums', title: 'Recently Added', sort: 'addedAt:desc' },
  { icon: 'books.vertical', kind: 'albums', title: 'All Books', sort: 'titleSort' },
  { icon: 'person.2', kind: 'names', title: 'Authors', names: 'artists' },
  // Audiobook agents store the narrators in an album's style tags
  { icon: 'mic', kind: 'names', title: 'Narrators', names: 'style' },
  { icon: 'tag', kind: 'names', title: 'Genres', names: 'genre' },
]
const COLLECTIONS = {
  icon: 'square.stack',
  kind: 'names',
  title: 'Collections',
  names: 'collections',
} as const

export const LoadFailed = ({ error, refetch }: { error?: unknown; refetch: () => unknown }) => (
  <BrowsePage>
    <RetryCard title="Couldn't reach the server" hint={syncErrorMessage(error)} onRetry={refetch} />
  </BrowsePage>
)

export function AlbumGrid({
  onPress,
  ...list
}: PlexAlbumList & { sectionKey?: string; onPress: (album: PlexAlbumCell) => void }) {
  const [page, setPage] = useState(0)
  const query = useGetPlexBrowseAlbumsQuery({ ...list, page, limit: PAGE_SIZE })
  const { rows, loadMore } = usePagedRows(page, query, setPage)
  const items = useMemo(() => rows.map((album) => ({ ...album, formats: AUDIO_ONLY })), [rows])
  if (query.isError && !rows.length) return <LoadFailed {...query} />
  return (
    <BrowseCoverGrid items={items} isLoading={query.isFetching} onEndReached={loadMore} onPress={onPress} />
  )
}

type NameListProps = { serverUuid: string; names: PlexNameKind; onNavigate: (level: Level) => void }

function NameList({ serverUuid, names, onNavigate }: NameListProps) {
  const query = useGetPlexBrowseNamesQuery({ serverUuid, kind: names })
  const rows = useMemo(
    () =>
      (query.currentData ?? []).map(({ key, title, count }) => ({
        key,
        title,
        subtitle: count ? countOf(count, 'book') : undefined,
      })),
    [query.currentData],
  )
  if (query.isError && !rows.length) return <LoadFailed {...query} />
  return (
    <BrowseNameList
      rows={rows}
      isLoading={query.isFetching}
      onPress={({ key, title }) =>
        onNavigate({ kind: 'albums', title, sort: 'titleSort', filter: { [FILTER_FIELDS[names]]: key } })
      }
    />
  )
}

export function PlexBrowseScreen() {
  const { uuid: serverUuid } = useLocalSearchParams<{ uuid: string }>()
  const dispatch = useAppDispatch()
  const { tabPush } = useTabRouter()
  const server = useListServersQuery().data?.find(({ uuid }) => uuid === serverUuid)
  const { currentData: collections } = useGetPlexBrowseNamesQuery({ serverUuid, kind: 'collections' })
  const { current, depth, push, pop } = useBrowseStack<Level | null>(null)
  useInScreenSystemBack(depth > 0, pop)
  const title = current?.title ?? (server?.plexLibraryTitle || server?.name || 'Plex')
  const header = useMemo(
    () => ({ title, headerLeft: depth ? () => <InScreenBackButton onPress={pop} /> : undefined }),
    [title, depth, pop],
  )

  async function open({ id }: PlexAlbumCell) {
    const book = await findOrSyncBook(serverUuid, id, dispatch)
    if (book) tabPush(`book/${book.uuid}`)
    else
      await showAlert(
        'Not in your library yet',
        "This book hasn't synced from Plex yet. Try again after the next sync.",
      )
  }

  const categories = collections?.length ? [...CATEGORIES, COLLECTIONS] : CATEGORIES
  return (
    <View className="bg-background flex-1">
      <Stack.Screen options={header} />
      {!current && (
        <BrowseCategoryList
          categories={categories.map((level) => ({ ...level, onPress: () => push(level) }))}
        />
      )}
      {current?.kind === 'names' && (
        <NameList serverUuid={serverUuid} names={current.names} onNavigate={push} />
      )}
      {current?.kind === 'albums' && (
        <AlbumGrid
          serverUuid={serverUuid}
          sort={current.sort}
          filter={current.filter}
          onPress={(album) => void open(album)}
        />
      )}
    </View>
  )
}
