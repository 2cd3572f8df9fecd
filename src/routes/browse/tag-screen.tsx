import { useLocalSearchParams, useRouter } from 'expo-router'
import { useGetTagQuery } from '#app/features/library/index-endpoints.ts'
import { CatalogBooksByRelationScreen } from '#app/features/shelves/grids/relation-screen.tsx'

export function TagScreen() {
  const router = useRouter()
  const { uuid, name } = useLocalSearchParams<{ uuid: string; name?: string }>()
  const { data: tag, isLoading, isError } = useGetTagQuery({ uuid })
  return (
    <CatalogBooksByRelationScreen
      relation={{ kind: 'tag', uuid }}
      item={isError ? null : tag}
      isLoading={isLoading}
      loadingLabel="Loading tag..."
      notFoundTitle="Tag not found"
      notFoundDescription="This tag may have been removed or has not synced yet."
      onGoBack={() => router.back()}
      headerTitle={name}
    />
  )
}
