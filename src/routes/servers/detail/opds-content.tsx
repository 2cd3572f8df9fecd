import { useTabRouter } from '#app/features/navigation/tab-router.ts'
import { OpdsIndexSection } from '#app/services/opds/screens/index-section.tsx'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import type { ServerBodyProps } from './provider-bodies.ts'
import { ServerBooksRow } from './server-books-row.tsx'

export function OpdsContent({ server }: ServerBodyProps) {
  const { tabPush } = useTabRouter()
  return (
    <>
      <ListSection>
        <ListRow title="Browse Catalog" icon="globe" onPress={() => tabPush(`opds-catalog/${server.uuid}`)} />
        <ServerBooksRow serverUuid={server.uuid} providerType="opds_manual" />
      </ListSection>
      <OpdsIndexSection serverUuid={server.uuid} rootUrl={server.baseUrl} />
    </>
  )
}
