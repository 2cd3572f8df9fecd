import type { ServerProvider } from '#app/database/schema.ts'
import { useGetLibraryBookCountQuery } from '#app/features/library/index-endpoints.ts'
import { useTabRouter } from '#app/features/navigation/tab-router.ts'
import { useGetServerQuery } from '#app/features/sources/server-endpoints.ts'
import { ListRow } from '#app/ui/lists/list-row.tsx'

export const BOOKS_HIDDEN = 'Hidden while the server is off'
const SYNCED = { title: 'Synced Books', none: 'No books synced yet', filter: {} }
const ROWS: Partial<Record<ServerProvider, typeof SYNCED>> = {
  bookorbit_manual: { ...SYNCED, title: 'Library' },
  storyteller_manual: { ...SYNCED, title: 'Library' },
  opds_manual: {
    title: 'Downloaded Books',
    none: 'No downloaded books yet',
    filter: { download: 'downloaded', downloadScope: 'server' },
  },
}

/**
 * Leads to the library's books from this server, and counts them. `listed` is the number that the server itself gives,
 * while it answers.
 */
export function ServerBooksRow({
  serverUuid,
  providerType,
  listed,
}: {
  serverUuid: string
  providerType: ServerProvider
  listed?: number
}) {
  const { tabPush } = useTabRouter()
  const { title, none, filter } = ROWS[providerType] ?? SYNCED
  const { currentData: server } = useGetServerQuery({ uuid: serverUuid })
  const { currentData: synced } = useGetLibraryBookCountQuery({ serverUuid, ...filter })
  const count = listed || synced
  const counted = count ? `${count.toLocaleString()} ${count === 1 ? 'book' : 'books'}` : undefined
  const isOff = server?.enabled === 'false'
  return (
    <ListRow
      title={title}
      // Only those that another source has as well would be counted
      subtitle={isOff ? BOOKS_HIDDEN : count === 0 ? none : counted}
      icon="books.vertical"
      onPress={() => tabPush(`server-books/${serverUuid}`)}
    />
  )
}
