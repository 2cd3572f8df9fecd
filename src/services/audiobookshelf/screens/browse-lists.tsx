import { useMemo, useState } from 'react'
import { BrowseCoverGrid, BrowseNameList, usePagedRows } from '#app/features/shelves/grids/browse-stack.tsx'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { countOf } from '#app/lib/text/format.ts'
import {
  type OfAbsLibrary,
  useGetAbsAuthorsQuery,
  useGetAbsFilterDataQuery,
  useGetAbsLibraryItemsQuery,
  useGetAbsSeriesQuery,
} from '#app/services/audiobookshelf/browse-endpoints.ts'
import type { AbsAuth } from '#app/services/audiobookshelf/client.ts'
import type { AbsItem } from '#app/services/audiobookshelf/records.ts'
import { absItemCoverUrl, absItemTitle, lacksAudio } from '#app/services/audiobookshelf/remote-books.ts'
import { absFilterParam } from '#app/services/audiobookshelf/urls.ts'
import { PageMessage } from '#app/ui/messages/page-message.tsx'
import { BY_TITLE, type ItemsLevel, type Level, type ValueGroup } from './levels.ts'

type ListProps = OfAbsLibrary & { onNavigate: (level: Level) => void }

type Failed = { error?: unknown; isFetching: boolean; refetch: () => unknown }
/** Also for a query that is tried again, which keeps its error until it succeeds: the button keeps the focus. */
export const LoadFailed = ({ error, isFetching, refetch }: Failed) => (
  <PageMessage
    title="Couldn't load from the server"
    text={syncErrorMessage(error)}
    button={{ label: 'Try again', press: () => void refetch(), disabled: isFetching }}
  />
)

/** The address contains the token, so use it only for pictures on the screen and never store it. */
export function browseCoverUrl(item: AbsItem, { baseUrl, token }: AbsAuth): string | null {
  const url = absItemCoverUrl(item, baseUrl)
  return url && `${url}&token=${encodeURIComponent(token)}`
}

export function SeriesListView({ serverUuid, libraryId, onNavigate }: ListProps) {
  const [page, setPage] = useState(0)
  const query = useGetAbsSeriesQuery({ serverUuid, libraryId, page, limit: 100 })
  const { rows, loadMore } = usePagedRows(page, query, setPage)
  const names = useMemo(
    () =>
      rows.map(({ id, name, books }) => ({
        key: id,
        title: name,
        subtitle: books && countOf(books.length, 'book'),
      })),
    [rows],
  )
  if (query.error && !rows.length) return <LoadFailed {...query} />
  return (
    <BrowseNameList
      rows={names}
      isLoading={query.isFetching}
      onEndReached={loadMore}
      onPress={({ key, title }) =>
        onNavigate({ kind: 'items', libraryId, title, filter: absFilterParam('series', key) })
      }
    />
  )
}

const filteredBy = (
  libraryId: string,
  group: string,
  { key, title }: { key: string; title: string },
): Level => ({
  kind: 'items',
  libraryId,
  title,
  sort: BY_TITLE,
  filter: absFilterParam(group, key),
})

export function AuthorListView({ serverUuid, libraryId, onNavigate }: ListProps) {
  const query = useGetAbsAuthorsQuery({ serverUuid, libraryId })
  const rows = useMemo(
    () =>
      (query.data ?? []).map(({ id, name, numBooks }) => ({
        key: id,
        title: name,
        subtitle: numBooks ? countOf(numBooks, 'book') : undefined,
      })),
    [query.data],
  )
  if (query.error) return <LoadFailed {...query} />
  return (
    <BrowseNameList
      rows={rows}
      isLoading={query.isFetching}
      onPress={(row) => onNavigate(filteredBy(libraryId, 'authors', row))}
    />
  )
}

export function FilterValueListView({
  serverUuid,
  libraryId,
  group,
  onNavigate,
}: ListProps & { group: ValueGroup }) {
  const query = useGetAbsFilterDataQuery({ serverUuid, libraryId })
  const rows = useMemo(
    () => (query.data?.[group] ?? []).map((value) => ({ key: value, title: value })),
    [query.data, group],
  )
  if (query.error) return <LoadFailed {...query} />
  return (
    <BrowseNameList
      rows={rows}
      isLoading={query.isFetching}
      onPress={(row) => onNavigate(filteredBy(libraryId, group, row))}
    />
  )
}

export function ItemGridView({
  serverUuid,
  level: { libraryId, sort, desc, filter },
  auth,
  onNavigate,
}: Omit<ListProps, 'libraryId'> & { level: ItemsLevel; auth: AbsAuth }) {
  const [page, setPage] = useState(0)
  const query = useGetAbsLibraryItemsQuery({ serverUuid, libraryId, page, limit: 50, sort, desc, filter })
  const { rows, loadMore } = usePagedRows(page, query, setPage)
  const cells = useMemo(
    () =>
      rows.map((item) => ({
        item,
        id: item.id,
        title: absItemTitle(item),
        author: item.media.metadata.authorName,
        coverUri: browseCoverUrl(item, auth),
        formats: { audio: !lacksAudio(item) },
      })),
    [rows, auth],
  )
  if (query.error && !rows.length) return <LoadFailed {...query} />
  return (
    <BrowseCoverGrid
      items={cells}
      isLoading={query.isFetching}
      onEndReached={loadMore}
      onPress={({ item, title }) => onNavigate({ kind: 'item', item, title })}
    />
  )
}
