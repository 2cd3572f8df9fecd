import { Stack, useLocalSearchParams } from 'expo-router'
import { Fragment, type ReactNode, useMemo } from 'react'
import { View } from 'react-native'
import { getServerDisplayName, PROVIDER_FACTS, PROVIDERS } from '#app/database/servers/provider-facts.ts'
import {
  badgeFill,
  badgeForeground,
  providerDefaultColor,
  serverColorHex,
} from '#app/database/servers/server-colors.ts'
import type { SourceShelves } from '#app/database/shelves/source-shelves.ts'
import { useGetSourceShelvesQuery } from '#app/features/library/shelf-endpoints.ts'
import { useTabRouter } from '#app/features/navigation/tab-router.ts'
import { GridMessage } from '#app/features/shelves/grids/book-grid.tsx'
import { HomePosterShelf } from '#app/features/shelves/poster-shelf.tsx'
import { HomeShelvesScroll } from '#app/features/shelves/shelves-scroll.tsx'
import { syncServerByProvider } from '#app/features/sources/sync-dispatch.ts'
import { IN_BROWSER, PULL_DOWN } from '#app/platform/system.ts'
import { AllBooksRow } from '#app/routes/servers/all-books-row.tsx'
import { ServerNotFound } from '#app/routes/servers/detail/server-not-found.tsx'
import { useRouteServer } from '#app/routes/servers/use-route-server.ts'
import { useAppDispatch } from '#app/store/hooks.ts'
import { useGetGlobalPreferencesQuery } from '#app/store/preference-endpoints.ts'
import { headerButtons } from '#app/ui/layout/header-options.tsx'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { usePullRefresh } from '#app/ui/lists/pull-refresh.ts'
import { Text } from '#app/ui/text/text.tsx'
import {
  type SourceAction,
  sourceActionPath,
  sourceHomeLayout,
  type SourceLayout,
  type SourceSection,
  sourceSummaryLine,
} from './source-layouts.ts'
import {
  SourceCreatorsShelf,
  SourceGenreChips,
  SourceSeriesShelf,
  SourceStorageBar,
} from './source-shelves.tsx'

const LOCAL_SOURCE_PARAM = 'local'

const sectionsOf = (
  shelves: SourceShelves,
  layout: SourceLayout,
  color: string,
): Record<SourceSection, ReactNode> => ({
  continue: (
    <HomePosterShelf
      label={layout.continueLabel}
      books={shelves.continueBooks}
      count={shelves.counts.reading}
    />
  ),
  upNext: <HomePosterShelf label="Continue Series" books={shelves.upNext} count={shelves.upNext.length} />,
  recent: (
    <HomePosterShelf label={layout.recentLabel} books={shelves.recentlyAdded} count={shelves.counts.total} />
  ),
  finished: <HomePosterShelf label="Finished" books={shelves.finished} count={shelves.counts.finished} />,
  feeds: (
    <HomePosterShelf
      label={layout.feedsLabel}
      books={shelves.feeds}
      count={shelves.feeds.length}
      showAuthor={false}
    />
  ),
  series: <SourceSeriesShelf label="Series" series={shelves.series} />,
  authors: <SourceCreatorsShelf label="Authors" kind="author" creators={shelves.authors} color={color} />,
  narrators: (
    <SourceCreatorsShelf label="Narrators" kind="narrator" creators={shelves.narrators} color={color} />
  ),
  genres: <SourceGenreChips label="Genres" genres={shelves.genres} />,
})

/**
 * Returns the source that the route names: a server, this device, or this device's books in the layout of a provider
 * (`preview`).
 */
function useRouteSource() {
  const params = useLocalSearchParams<{ uuid: string; preview?: string }>()
  const { server, isLoading } = useRouteServer()
  const localColor = useGetGlobalPreferencesQuery().data?.localLibraryColor
  const isLocal = params.uuid === LOCAL_SOURCE_PARAM
  const preview = isLocal ? PROVIDERS.find((provider) => provider === params.preview) : undefined
  const layout = sourceHomeLayout(preview ?? server?.provider ?? 'local')
  const source = {
    uuid: params.uuid,
    isLocal,
    isPreview: !!preview,
    server,
    isMissing: !server && !isLocal && !isLoading,
    layout,
    tagline: layout.tagline,
  }
  if (preview) {
    const name = PROVIDER_FACTS[preview].name
    return {
      ...source,
      title: name,
      badge: name,
      color: providerDefaultColor(preview),
      tagline: `${layout.tagline}. Preview with this device's books.`,
    }
  }
  if (isLocal)
    return {
      ...source,
      title: 'On This Device',
      badge: 'This Device',
      color: serverColorHex({ color: localColor }),
    }
  if (!server) return { ...source, title: '', badge: '\u00a0', color: serverColorHex({}), tagline: '' }
  return {
    ...source,
    title: getServerDisplayName(server),
    badge: PROVIDER_FACTS[server.provider].name,
    color: serverColorHex(server),
    tagline:
      server.enabled === 'false'
        ? 'Switched off. Switch it on in its settings to see its books.'
        : layout.tagline,
  }
}
type Source = ReturnType<typeof useRouteSource>

function SourceHeaderOptions({ source: { uuid, title, isLocal, isPreview } }: { source: Source }) {
  const { tabPush } = useTabRouter()
  const options = useMemo(() => {
    const button =
      isLocal && !isPreview
        ? {
            label: 'Import Books',
            icon: 'plus',
            accessibilityLabel: 'Import books',
            accessibilityHint: 'Adds books from Files to this device',
            onPress: () => tabPush('add-books'),
          }
        : {
            label: 'Source Settings',
            icon: 'gearshape',
            accessibilityLabel: `${title} settings`,
            accessibilityHint: 'Sync, libraries, sign-in and color',
            onPress: () => !isPreview && tabPush(`server-detail/${uuid}`),
          }
    return { title, ...headerButtons(() => [button]) }
  }, [uuid, title, isLocal, isPreview, tabPush])
  return <Stack.Screen options={options} />
}

function SourceSummary({ source, shelves }: { source: Source; shelves: SourceShelves | undefined }) {
  const { tabPush } = useTabRouter()
  const { color, layout } = source
  const open = (action: SourceAction) => !source.isPreview && tabPush(sourceActionPath(action, source.uuid))
  const all = layout.actions.find(({ key }) => key === 'all')
  // Serials and shows aren't counted, so a source that has nothing else would seem empty
  const counts = shelves?.counts.total || !shelves?.feeds.length ? shelves?.counts : undefined
  const others = layout.actions.filter((action) => action !== all)
  return (
    <View className="-mb-6 max-w-[700px]">
      <View className="mb-5 gap-2">
        <View className="flex-row flex-wrap items-center gap-2">
          <View className="rounded-full px-2.5 py-1" style={{ backgroundColor: badgeFill(color) }}>
            <Text className="text-xs font-semibold" style={{ color: badgeForeground(color) }}>
              {source.badge}
            </Text>
          </View>
          {counts && (
            <Text variant="muted" className="shrink text-sm">
              {sourceSummaryLine(counts)}
            </Text>
          )}
        </View>
        <Text variant="muted" className="text-sm">
          {source.tagline}
        </Text>
        {shelves && <SourceStorageBar storage={shelves.storage} color={color} />}
      </View>
      {all && (
        <ListSection>
          <AllBooksRow
            title={all.title}
            subtitle={all.subtitle}
            count={all.uncounted ? undefined : counts?.total}
            color={color}
            onPress={() => open(all)}
          />
        </ListSection>
      )}
      {others.length > 0 && (
        <ListSection>
          {others.map((action) => (
            <ListRow
              key={action.key}
              title={action.title}
              subtitle={action.subtitle}
              icon={action.icon}
              iconColor={color}
              onPress={() => open(action)}
            />
          ))}
        </ListSection>
      )}
    </View>
  )
}

/** The home page of one server, or of the books on this device. */
export function SourceHomeScreen() {
  const dispatch = useAppDispatch()
  const source = useRouteSource()
  const { server, layout, isLocal } = source
  const { data: shelves, isLoading } = useGetSourceShelvesQuery(
    isLocal ? { localOnly: true } : { serverUuid: source.uuid },
  )
  const pull = usePullRefresh(
    async () => server && syncServerByProvider(dispatch, server.provider, server.uuid),
  )
  const sections = shelves && sectionsOf(shelves, layout, source.color)
  const emptyText = isLocal
    ? `Nothing imported yet. Tap + to import books from ${IN_BROWSER ? 'your disk' : 'Files'}.`
    : `No books from this source yet. To sync, ${PULL_DOWN}.`
  if (source.isMissing) return <ServerNotFound isLoading={false} />
  const isEmpty = shelves?.counts.total === 0 && shelves.feeds.length === 0
  // The summary says why there are no books
  const isOff = server?.enabled === 'false'
  return (
    <>
      <SourceHeaderOptions source={source} />
      <HomeShelvesScroll
        {...pull}
        header={<SourceSummary source={source} shelves={shelves} />}
        shelves={layout.sections.map((key) => (
          <Fragment key={key}>{sections?.[key]}</Fragment>
        ))}
        emptyState={
          (isLoading || (isEmpty && !isOff)) && <GridMessage>{isEmpty ? emptyText : 'Loading…'}</GridMessage>
        }
      />
    </>
  )
}
