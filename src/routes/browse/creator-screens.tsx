import { useRouter } from 'expo-router'
import { useCallback, useEffect } from 'react'
import { deferUntilSettled } from '#app/core/idle.ts'
import { useGetCreatorQuery } from '#app/features/library/index-endpoints.ts'
import { useRouteParams } from '#app/features/navigation/route-params.ts'
import { useEnrichAuthorInfoMutation } from '#app/features/sources/source-endpoints.ts'
import { AuthorHeaderMenu } from './author-menu.tsx'
import { CreatorShelvesScreen } from './creator-shelves-screen.tsx'

function useRouteCreator() {
  const { uuid = '', name } = useRouteParams()
  const { currentData: creator, isFetching } = useGetCreatorQuery({ uuid })
  return { uuid, creator, isLoading: !creator && isFetching, headerTitle: name, onGoBack: useRouter().back }
}

export function AuthorScreen() {
  const page = useRouteCreator()
  const { uuid, creator } = page
  const [enrich, { originalArgs: asked }] = useEnrichAuthorInfoMutation()
  const needsInfo = !!creator && !creator.imageUrl && !creator.bio && asked?.creatorUuid !== uuid
  useEffect(
    () => (needsInfo ? deferUntilSettled(() => enrich({ creatorUuid: uuid })) : undefined),
    [needsInfo, uuid, enrich],
  )
  const authorName = creator?.name ?? page.headerTitle ?? 'Author'
  return (
    <CreatorShelvesScreen
      {...page}
      kind="author"
      loadingLabel="Loading author..."
      notFoundTitle="Author not found"
      notFoundDescription="This author may have been removed or has not synced yet."
      headerRight={useCallback(
        () => (
          <AuthorHeaderMenu authorName={authorName} />
        ),
        [authorName],
      )}
    />
  )
}

export const NarratorScreen = () => (
  <CreatorShelvesScreen
    {...useRouteCreator()}
    kind="narrator"
    loadingLabel="Loading narrator..."
    notFoundTitle="Narrator not found"
    notFoundDescription="This narrator may have been removed or has not synced yet."
  />
)
