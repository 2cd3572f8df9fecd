import { getServerDisplayName } from '#app/database/servers/provider-facts.ts'
import type { Server } from '#app/database/servers/servers.ts'
import { BookGrid, GridMessage } from '#app/features/shelves/grids/book-grid.tsx'
import { useBookScopeFilters } from '#app/features/shelves/grids/use-book-scope-filters.ts'
import { BOOKS_HIDDEN } from './detail/server-books-row.tsx'
import { ServerNotFound } from './detail/server-not-found.tsx'
import { useRouteServer } from './use-route-server.ts'

const TITLES: Partial<Record<Server['provider'], string>> = {
  opds_manual: 'Downloaded Books',
  bookorbit_manual: 'Library',
}

function ServerBooks({ server }: { server: Server }) {
  // A catalog can contain far more books than the user has, so only the downloaded ones are shown
  const isCatalog = server.provider === 'opds_manual'
  const filters = useBookScopeFilters({
    serverUuid: server.uuid,
    ...(isCatalog && { download: 'downloaded', downloadScope: 'server' }),
  })
  const none = isCatalog ? 'No downloaded books yet' : 'No books from this server'
  const emptyText = server.enabled === 'true' ? none : BOOKS_HIDDEN
  return (
    <BookGrid
      title={TITLES[server.provider] ?? 'Synced Books'}
      ids={filters.ids}
      filters={filters}
      searchPlaceholder={`Search ${getServerDisplayName(server)}`}
      emptyState={<GridMessage>{filters.isLoading ? 'Loading books…' : emptyText}</GridMessage>}
    />
  )
}

export function ServerBooksScreen() {
  const { server, isLoading } = useRouteServer()
  return server ? <ServerBooks server={server} /> : <ServerNotFound isLoading={isLoading} />
}
