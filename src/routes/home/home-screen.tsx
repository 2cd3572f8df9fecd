import { useDeferredValue, useEffect, useMemo } from 'react'
import { useWindowDimensions, View } from 'react-native'
import { leavePhase, perfSince, perfSinceOnce } from '#app/core/performance/marks.ts'
import { useListListsQuery } from '#app/features/library/list-endpoints.ts'
import {
  useGetHomeListShelvesQuery,
  useGetHomeSeriesShelvesQuery,
  useGetHomeShelfSourcesQuery,
} from '#app/features/library/shelf-endpoints.ts'
import { useHomeSearch } from '#app/features/navigation/search.tsx'
import { getListeningBookUuid } from '#app/features/playback/selectors.ts'
import { HomeNowPlayingCard } from '#app/features/shelves/cards/now-playing-card.tsx'
import type { HomeSeriesCard } from '#app/features/shelves/cards/series-cards.ts'
import { type HomeLayout, homeLayoutOf } from '#app/features/shelves/layouts.ts'
import { HomePosterShelf, HomeShelvesSkeleton } from '#app/features/shelves/poster-shelf.tsx'
import {
  homeShelvesReady,
  shelfBooksFromSources,
  shelfTotals,
  withPlayingFirst,
} from '#app/features/shelves/shelf-books.ts'
import { HomeShelvesScroll } from '#app/features/shelves/shelves-scroll.tsx'
import { useSignedOutServers } from '#app/features/sources/health/use-signed-out-servers.ts'
import { reauthBannerTarget } from '#app/features/sources/reauth-target.ts'
import { useListServersQuery } from '#app/features/sources/server-endpoints.ts'
import { useListAllServerBooks, useScopedRefresh } from '#app/features/sources/use-refresh.ts'
import { useAppSelector } from '#app/store/hooks.ts'
import { useGetGlobalPreferencesQuery } from '#app/store/preference-endpoints.ts'
import { useIsFocused } from '#app/ui/layout/focus-hooks.ts'
import { usePullRefresh } from '#app/ui/lists/pull-refresh.ts'
import { useColorTheme } from '#app/ui/theme/color-theme.ts'
import { HomeCenterStage } from './center-stage.tsx'
import { buildHomeShelves, type HomeShelf } from './home-shelves.ts'
import {
  HomeEmptyLibraryCard,
  HomeNoShelvesCard,
  HomeWelcomeCard,
  ServerReauthBanner,
} from './notice-cards.tsx'
import { HomeSearchResultsList } from './search-results.tsx'
import { SeriesShelf } from './series-shelf.tsx'
import { HomeSpineShelf } from './spine-shelf.tsx'
import { useUnavailableShelves } from './use-unavailable-shelves.ts'
import { useWelcome } from './use-welcome.ts'

/** Includes the header and the tab bar. */
const LEAST_SHELF_HEIGHT = 430

function buildHomeShelfRows(
  shelves: readonly HomeShelf[],
  layout: HomeLayout,
  seriesCards: readonly HomeSeriesCard[],
) {
  if (layout === 'center-stage') return <HomeCenterStage shelves={shelves} />
  return shelves.map(({ key, ...shelf }) => {
    if (layout === 'spines') return <HomeSpineShelf key={key} {...shelf} />
    return key === 'your-series' ? (
      <SeriesShelf key={key} label={shelf.label} cards={seriesCards} />
    ) : (
      <HomePosterShelf key={key} {...shelf} />
    )
  })
}

function useHomeShelves() {
  const sources = useGetHomeShelfSourcesQuery()
  const series = useGetHomeSeriesShelvesQuery()
  const lists = useListListsQuery()
  const listShelves = useGetHomeListShelvesQuery()
  const preferences = useGetGlobalPreferencesQuery()
  const listeningBookUuid = useAppSelector(getListeningBookUuid)
  const unavailable = useUnavailableShelves()
  const home = preferences.data?.home
  const ready = homeShelvesReady([sources, series, lists, listShelves, preferences])

  const hasSources = sources.data !== undefined
  useEffect(() => perfSince('boot', 'boot: home first render'), [])
  useEffect(() => {
    if (!hasSources) return
    perfSinceOnce('boot', 'boot: home shelf data resolved')
    leavePhase('boot')
  }, [hasSources])

  const shelfBooks = useMemo(
    () => shelfBooksFromSources(sources.data, series.data),
    [sources.data, series.data],
  )
  const reading = useMemo(
    () => withPlayingFirst(shelfBooks['currently-reading'], listeningBookUuid),
    [shelfBooks, listeningBookUuid],
  )
  const shelves = useMemo(
    () =>
      buildHomeShelves({
        shelfBooks: { ...shelfBooks, 'currently-reading': reading },
        totals: { ...shelfTotals(sources.data), 'next-up': series.data?.nextUpUuids.length },
        lists: lists.data ?? [],
        listShelves: listShelves.data ?? {},
        shelfLayout: home?.shelfLayout,
        shelfOrder: home?.shelfOrder,
        hidden: [...unavailable, ...(home?.hiddenSystemShelves ?? [])],
      }),
    [sources.data, shelfBooks, reading, series.data, lists.data, listShelves.data, home, unavailable],
  )
  const hasBooks = Object.values(shelfBooks).some((books) => books.length > 0)
  const inFront = useIsFocused()
  const { refetch } = sources
  // Places that are stored while their book plays announce nothing
  useEffect(() => {
    if (inFront && listeningBookUuid) void refetch()
  }, [inFront, listeningBookUuid, refetch])
  // Behind another screen, Home is rendered in short steps: a sync can change every book here
  const shelvesLater = useDeferredValue(shelves)
  return {
    home,
    ready,
    hasBooks,
    shelves: inFront ? shelves : shelvesLater,
    lastRead: reading[0],
    seriesCards: series.data?.cards ?? [],
  }
}

function HomeShelves() {
  const { home, ready, hasBooks, shelves, lastRead, seriesCards } = useHomeShelves()
  const { showsWelcome, signals } = useWelcome(home, hasBooks)
  const { data: servers, isLoading: loadingServers } = useListServersQuery()
  const signedOut = useSignedOutServers()
  const banner = reauthBannerTarget(
    signedOut,
    servers?.filter(({ enabled }) => enabled === 'true'),
  )
  const { dark } = useColorTheme()
  // With empty shelves there are no books whose sources could be synced, and the user pulls to load a new server
  const allSources = useListAllServerBooks()
  const shelfSources = useScopedRefresh(() => shelves.flatMap(({ books }) => books.map(({ uuid }) => uuid)))
  const { refreshing, onRefresh } = usePullRefresh(
    (hasBooks ? shelfSources : allSources).refetch,
    shelfSources.isLoading,
  )

  // The first frame renders only the shelves that may be visible, the others follow
  const drawsAll = useDeferredValue(ready && hasBooks, false)
  const shelvesInView = Math.ceil(useWindowDimensions().height / LEAST_SHELF_HEIGHT)
  const layout = homeLayoutOf(home?.layout)
  const nowPlaying = ready && layout !== 'center-stage' && lastRead
  const isEmpty = ready ? !shelves.length : !hasBooks
  const emptyState =
    !ready || loadingServers ? (
      <HomeShelvesSkeleton />
    ) : hasBooks || servers?.length ? (
      <HomeNoShelvesCard hasBooks={hasBooks} />
    ) : (
      <HomeEmptyLibraryCard />
    )
  return (
    <HomeShelvesScroll
      refreshing={refreshing}
      onRefresh={onRefresh}
      fitsScreen={layout === 'center-stage'}
      pageColor={layout === 'spines' ? (dark ? '#16120e' : '#f6efe4') : undefined}
      header={
        (banner || showsWelcome || nowPlaying) && (
          <View className="z-10 gap-4">
            {banner && <ServerReauthBanner {...banner} serverUuids={signedOut} />}
            {showsWelcome && <HomeWelcomeCard signals={signals} />}
            {nowPlaying && <HomeNowPlayingCard fallbackBook={nowPlaying} />}
          </View>
        )
      }
      shelves={
        ready &&
        buildHomeShelfRows(
          drawsAll || layout === 'center-stage' ? shelves : shelves.slice(0, shelvesInView),
          layout,
          seriesCards,
        )
      }
      emptyState={isEmpty && emptyState}
    />
  )
}

export function Home() {
  const search = useHomeSearch().trim()
  return search ? <HomeSearchResultsList search={search} /> : <HomeShelves />
}
