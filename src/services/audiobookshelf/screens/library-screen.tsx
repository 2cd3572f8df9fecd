import { Stack, useLocalSearchParams } from 'expo-router'
import { useMemo } from 'react'
import { View } from 'react-native'
import {
  BrowseCategoryList,
  BrowseSpinner,
  useBrowseStack,
} from '#app/features/shelves/grids/browse-stack.tsx'
import { useGetServerAccessTokenQuery } from '#app/features/sources/server-credentials.ts'
import { useListServersQuery } from '#app/features/sources/server-endpoints.ts'
import { useGetAbsLibrariesQuery } from '#app/services/audiobookshelf/browse-endpoints.ts'
import type { AbsAuth } from '#app/services/audiobookshelf/client.ts'
import type { AbsLibrary } from '#app/services/audiobookshelf/records.ts'
import { InScreenBackButton, useInScreenSystemBack } from '#app/ui/layout/in-screen-back.tsx'
import {
  AuthorListView,
  FilterValueListView,
  ItemGridView,
  LoadFailed,
  SeriesListView,
} from './browse-lists.tsx'
import { ItemDetailView } from './item-page.tsx'
import { type Level, libraryCategories } from './levels.ts'

type BrowserProps = { serverUuid: string; auth: AbsAuth; libraries: readonly AbsLibrary[] }

const libraryLevel = ({ id, name }: AbsLibrary): Level => ({
  kind: 'library',
  libraryId: id,
  title: name || 'Library',
})

function LevelView({
  level,
  libraries,
  auth,
  ...list
}: BrowserProps & { level: Level; onNavigate: (level: Level) => void }) {
  const rows = (entries: readonly { icon: string; level: Level }[]) => (
    <BrowseCategoryList
      categories={entries.map(({ icon, level: next }) => ({
        icon,
        title: next.title,
        onPress: () => list.onNavigate(next),
      }))}
    />
  )
  switch (level.kind) {
    case 'libraries':
      return rows(libraries.map((library) => ({ icon: 'folder', level: libraryLevel(library) })))
    case 'library':
      return rows(libraryCategories(level.libraryId))
    case 'series':
      return <SeriesListView {...list} libraryId={level.libraryId} />
    case 'authors':
      return <AuthorListView {...list} libraryId={level.libraryId} />
    case 'values':
      return <FilterValueListView {...list} libraryId={level.libraryId} group={level.group} />
    case 'items':
      return <ItemGridView {...list} level={level} auth={auth} />
    case 'item':
      return <ItemDetailView serverUuid={list.serverUuid} item={level.item} auth={auth} />
  }
}

function LibraryBrowser({ serverName, ...props }: BrowserProps & { serverName: string }) {
  const [first, second] = props.libraries
  const { current, depth, push, pop } = useBrowseStack<Level>(
    first && !second ? libraryLevel(first) : { kind: 'libraries', title: serverName },
  )
  useInScreenSystemBack(depth > 0, pop)
  const header = useMemo(
    () => ({
      title: current.title,
      headerLeft: depth ? () => <InScreenBackButton onPress={pop} /> : undefined,
    }),
    [current.title, depth, pop],
  )
  return (
    <View className="bg-background flex-1">
      <Stack.Screen options={header} />
      <LevelView key={depth} {...props} level={current} onNavigate={push} />
    </View>
  )
}

export function AbsLibraryScreen() {
  const { uuid: serverUuid } = useLocalSearchParams<{ uuid: string }>()
  const server = useListServersQuery().data?.find(({ uuid }) => uuid === serverUuid)
  const { currentData: token } = useGetServerAccessTokenQuery({ serverUuid })
  const libraries = useGetAbsLibrariesQuery({ serverUuid })
  const baseUrl = server?.baseUrl
  const auth = useMemo(() => (baseUrl && token ? { baseUrl, token } : null), [baseUrl, token])
  const serverName = server?.name || 'Server'

  if (auth && libraries.currentData)
    return (
      <LibraryBrowser
        serverUuid={serverUuid}
        serverName={serverName}
        auth={auth}
        libraries={libraries.currentData}
      />
    )
  return (
    <>
      <Stack.Screen options={{ title: libraries.error ? serverName : 'Loading...' }} />
      {libraries.error ? <LoadFailed {...libraries} /> : <BrowseSpinner />}
    </>
  )
}
